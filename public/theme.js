// Before the first drawing, so that a dark system never flashes white. The rule is that of src/core/theme.ts.
(function () {
  var name = "";
  try {
    name = localStorage.getItem("dx-theme") || "";
  } catch {
    // Without storage the device decides.
  }
  if (!/-?(claro|escuro)$/.test(name)) name = "automatico";
  var dark = name === "automatico" ? matchMedia("(prefers-color-scheme: dark)").matches : /escuro$/.test(name);
  document.documentElement.className = "theme-" + name.split("-")[0] + (dark ? " dark" : "");
})();
