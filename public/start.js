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

// What this page read first when it began last time is asked for now, while the application still loads. It takes the
// answers in src/core/services/firstReads.ts.
(function () {
  try {
    var login = JSON.parse(sessionStorage.getItem("infoLogin"));
    var kept = JSON.parse(sessionStorage.getItem("firstReads"));
    if (!login || !kept || kept.address !== location.pathname) return;
    window.firstReads = {};
    // Browsers send no more than six calls at once, and the page's files may need one of them: the later reads wait for these.
    kept.reads.forEach(function (read, index) {
      var headers = {
        "Content-Type": "application/json",
        Token: login.token,
        "Grpc-Metadata-tenant": read.org,
        "grpc-gateway": "true",
      };
      window.firstReads[JSON.stringify(read)] = fetch(read.url, {
        method: read.method,
        headers: headers,
        body: read.body,
        priority: index < 5 ? "high" : "low",
      })
        .then(function (answer) {
          return answer.ok ? answer.json() : undefined;
        })
        .catch(function () {});
    });
  } catch {
    // The application asks for itself.
  }
})();
