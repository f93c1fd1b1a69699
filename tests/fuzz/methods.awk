# Reads the public headers and writes a table of their methods, as C++ source. The methods of a struct without an id
# belong to the interfaces that derive from it. These are left out: slots that only
# forward events or hold a place, setters of a size, which fill gigabytes when asked to, and getters that lend a value.
FNR == 1 { print "#include <vorn/" substr(FILENAME, match(FILENAME, /[^\/]*$/)) ">" }
/^namespace/ { scope = $2 == "vorn" ? "" : $2 "::" }
/^}.*namespace/ { scope = "" }
/^struct [A-Za-z0-9]+ .*{/ {
  type = scope $2
  scopes[type] = scope
  bases[type] = substr($0, index($0, ":") + 1)
}
/static constexpr Guid iid/ {
  hasId[type] = 1
  interfaces[++count] = type
}
/\/\/ lent$/ { next }
match($0, /virtual HRESULT [A-Za-z0-9_]+\(/) {
  method = substr($0, RSTART + 16, RLENGTH - 17)
  if (method !~ /^(Reserved[0-9]*|On|QueryInterface|SetSize|put_(Field|Grid)Count)$/) methods[type] = methods[type] " " method
}
function list(interface, type, names, i, n, base) {
  n = split(methods[type], names, " ")
  for (i = 1; i <= n; ++i) {
    base = interface "::" names[i]
    print "    method<" interface ", &" base ">(\"" base "\"),"
  }
  n = split(bases[type], names, /[^A-Za-z0-9_:]+/)
  for (i = 1; i <= n; ++i) {
    base = (scopes[type] names[i]) in bases ? scopes[type] names[i] : names[i]
    if (base != type && base in bases && !(base in hasId)) list(interface, base)
  }
}
END {
  print "#include \"fuzz/methods.h\"\n\nnamespace vorn {\n\nstatic const Method kMethods[] = {"
  for (each = 1; each <= count; ++each) list(interfaces[each], interfaces[each])
  print "};\n\nstd::span<const Method> methods() { return kMethods; }\n\n}  // namespace vorn"
}
