// Draws a map of the tour's database: the middle of the town, its trees, and a selection of them. The README shows a
// copy of it, docs/trees.svg.
#include <vorn/feature_edits.h>
#include <vorn/selections.h>

#include "svg_display.h"
#include "town.h"

using namespace vorn;
using host::as, host::check, host::fetched, host::make, host::textOf, host::valueOf;

// From the bottom to the top. Streets are drawn twice, and the wider lines below become their edges.
static const struct {
  // An empty clause takes all rows of the table inside the window. The order of the entries is the
  // order of painting, so moving one changes what covers what.
  const char16_t *table, *clause;
  const char* style;
} kLayers[] = {
    {u"Parks", u"", "fill='#d3e4bd'"},
    {u"Rivers", u"", "fill='#a9cbdc'"},
    {u"Buildings", u"", "fill='#e6ddce' fill-rule='evenodd'"},
    {u"Streets", u"Width < 10", "fill='none' stroke='#d3c9b7' stroke-width='12'"},
    {u"Streets", u"Width > 10", "fill='none' stroke='#d3c9b7' stroke-width='18'"},
    {u"Streets", u"Width < 10", "fill='none' stroke='#fff' stroke-width='9'"},
    {u"Streets", u"Width > 10", "fill='none' stroke='#fff' stroke-width='15'"},
};
// The position ties a colour to a species: entry 0 belongs to the first code of the domain. There
// must not be more styles than codes, because the loop in main asks the domain for each position.
static const char* const kTreeStyles[] = {"fill='#d4694a' fill-opacity='.8'", "fill='#96617f' fill-opacity='.8'",
                                          "fill='#3c7a57' fill-opacity='.8'", "fill='#93b84a' fill-opacity='.8'",
                                          "fill='#ecb440' fill-opacity='.8'"};
static const char kSelectionStyle[] = "fill='#1668d8' stroke='#fff' stroke-width='2.5'";
// The stroke is painted before the fill, so it forms a pale rim around the letters instead of
// covering them.
static const char kNameStyle[] =
    "fill='#35563a' stroke='#eef5e4' stroke-width='5' paint-order='stroke' "
    "text-anchor='middle' font-style='italic' font-weight='600'";

int main(int argumentCount, char** arguments) {
  const auto path = std::filesystem::absolute(argumentCount > 1 ? arguments[1] : "build/trees.db");
  Ref<IWorkspace> workspace;
  check(make<IWorkspaceFactory>(CLSID_LocalWorkspaceFactory)
            ->OpenFromFile(BString(path.u16string()), 0, workspace.out()));
  const auto trees = town::openTable(workspace, u"Trees");

  // The window measures 1180 by 740 metres, and the display is 1180 pixels wide. Street widths in
  // pixels therefore equal metres: a 9 metre street over a line of 12 leaves an edge of 1.5 on
  // each side. Another window needs a matching width.
  const WKSEnvelope window{501460, 5501620, 502640, 5502360};
  host::SvgDisplay display("build/trees.svg", window, 1180);  // a pixel for each metre, like the streets above

  // Draws those rows of a table or a selection that the map shows.
  const auto draw = [&](const auto& source, const char16_t* clause, const char* style, vornDrawPhase phase) {
    // Combines the map window with the caller's clause, so a row must meet both. The source only
    // needs a Search method of this form, which is why tables and a selection can share this
    // function.
    const auto filter = make<ISpatialFilter>(CLSID_SpatialFilter);
    const auto bounds = make<IEnvelope>(CLSID_Envelope);
    check(bounds->PutWKSCoords(&window));
    check(filter->putref_Geometry(bounds.get()));
    check(filter->put_SpatialRel(vornSpatialRelIntersects));
    check(filter->put_WhereClause(BString(clause)));
    Ref<ICursor> rows;
    check(source->Search(filter.get(), VARIANT_TRUE, rows.out()));

    int32_t height = -1;  // only trees have one
    check(rows->FindField(BString(u"Height"), &height));
    host::Symbol symbol(style);
    check(display.SetSymbol(&symbol));
    for (Ref<IRow> row; fetched(rows->NextRow(row.out()));) {
      Variant metres(0.0);
      if (height >= 0) check(row->get_Value(height, metres.out()));
      // A tree of 20 metres gets a radius of 6. Rows without a height use 0 and so a radius of 2.
      // The symbol is already set on the display and is changed again for each row.
      symbol.radius = 2 + metres.dblVal / 5;
      // The name is read only when labels are drawn, since tables such as Buildings have no such
      // field.
      if (phase == vornDPAnnotation) symbol.label = textOf(valueOf(row, u"Name"));
      check(as<IFeatureDraw>(row)->Draw(phase, &display, &symbol, VARIANT_TRUE, nullptr, vornDSNormal));
    }
  };
  for (const auto& [table, clause, style] : kLayers)
    draw(town::openTable(workspace, table), clause, style, vornDPGeography);

  // The field's domain lists the species and their names.
  Ref<IFields> fields;
  Ref<IField> field;
  Ref<IDomain> domain;
  check(trees->get_Fields(fields.out()));
  check(fields->get_Field(host::indexOf(fields, u"Species"), field.out()));
  check(field->get_Domain(domain.out()));
  const auto species = as<ICodedValueDomain>(domain);
  std::vector<std::pair<std::string, const char*>> legend;
  for (const char* style : kTreeStyles) {
    Variant code;
    BString name;
    // The legend grows by one entry per pass, so its size is also the position of the current
    // style and species.
    const auto index = static_cast<int32_t>(legend.size());
    check(species->get_Value(index, code.out()));
    check(species->get_Name(index, name.out()));
    // Produces a clause such as Species = 'ACPL'. The temporary text lives until draw returns.
    draw(trees, (u"Species = '" + BString(code.bstrVal).str() + u"'").c_str(), style, vornDPGeography);
    legend.emplace_back(host::utf8(name.view()), style);
  }

  draw(town::openTable(workspace, u"Parks"), u"Name <> ''", kNameStyle, vornDPAnnotation);

  const auto tallOaks = make<IQueryFilter>(CLSID_QueryFilter);
  Ref<ISelectionSet> selection;
  check(tallOaks->put_WhereClause(BString(u"Species = 'QURO' AND Height > 30")));
  // Selects from the whole class. The window is applied later, when the selection is drawn over
  // the trees.
  check(trees->Select(tallOaks.get(), vornSelectionTypeIDs, vornSelectionOptionAll, nullptr, selection.out()));
  draw(selection, u"", kSelectionStyle, vornDPSelection);
  legend.emplace_back("Oaks above 30 m", kSelectionStyle);
  // The legend comes after the layers, because later elements of an SVG cover earlier ones.
  display.drawLegend(legend, 100);
  display.close();
  std::puts("The town's map is in build/trees.svg, which any browser shows");
}
