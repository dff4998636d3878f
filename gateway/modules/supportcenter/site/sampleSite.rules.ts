/**
 * The sample shop's site on a host of its own, like the sites on which companies install their chat. The widget key comes with the address and is
 * remembered; without it, the first company with a chat is used.
 */
import { clientSettings, defineHost, escapeHtml, hostAddress } from "../../../core/pages.ts";
import { SAMPLE_SITE, sampleSite, SITE_NAME } from "../shared/sampleSite.ts";
import { SITE_CHAT_SCRIPT } from "../shared/widgets.ts";

// Set as soon as this module is imported, not on a request.
clientSettings.sampleSiteUrl = hostAddress(SAMPLE_SITE);

/**
 * Pairs of address and link text for the footer. `de=busca` makes the page's script replace the
 * referrer; the `utm_` parameters stay in the address and so reach the chat with the page's URL.
 * Each path must exist in `sampleSite`, or the link shows the home page.
 */
const arrivals = [
  ["/produtos?de=busca", "como de uma busca"],
  ["/produtos?utm_source=revista&utm_medium=cpc&utm_campaign=cestas-de-natal", "como de um anúncio"],
  ["/entrega?utm_source=boletim&utm_medium=email&utm_campaign=natal", "como de um e-mail"],
];

/**
 * Built once at load, with every article hidden; the script in the browser uncovers a single one.
 * Titles and lines are escaped, paths are not.
 */
const pages = sampleSite
  .map(
    ({ path, title, text }) =>
      `<article data-path="${path}" hidden><h1>${escapeHtml(title)}</h1>${text.map((line) => `<p>${escapeHtml(line)}</p>`).join("")}</article>`,
  )
  .join("");

/**
 * One document holds all pages, and its script picks the article by pathname: "/xyz" shows "/".
 * The steps before the chat script is added have to stay before it, because that script reads the
 * referrer and the address. A key in `chat` wins over the remembered one, is stored, and is then
 * taken out of the address, so that it is not reported as part of the page's URL. With no key at
 * all, `w` is empty and the server chooses one.
 */
const body = `<!doctype html>
<html lang="pt-BR">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>${SITE_NAME}</title>
<style>
  body { margin: 0; font: 17px/1.6 Georgia, serif; color: #2d2418; background: #fbf7f0; }
  header { display: flex; flex-wrap: wrap; gap: 8px 20px; align-items: baseline; padding: 16px 24px; background: #5b3a1e; } header a { color: #fbf7f0; text-decoration: none; }
  header a:first-child { font-size: 22px; font-weight: 700; } header a[aria-current] { text-decoration: underline; }
  main { max-width: 680px; margin: 0 auto; padding: 40px 24px 160px; } h1 { line-height: 1.2; }
  footer { padding: 16px 24px; border-top: 1px solid #e2d6c4; font-size: 14px; color: #6d5f4b; } footer a { color: #5b3a1e; }
</style></head>
<body>
  <header>${sampleSite.map(({ path, title }) => `<a href="${path}">${escapeHtml(title)}</a>`).join("")}</header>
  <main>${pages}</main>
  <footer>Site de exemplo. Chegar de novo ${arrivals.map(([address, text]) => `<a href="${escapeHtml(address)}">${text}</a>`).join(", ")}.</footer>
  <script>
    const place = new URL(location.href);
    const shown = document.querySelector('[data-path="' + CSS.escape(place.pathname) + '"]') ?? document.querySelector('[data-path="/"]');
    shown.hidden = false;
    document.title = shown.dataset.path === "/" ? "${SITE_NAME}" : shown.querySelector("h1").textContent + " · ${SITE_NAME}";
    document.querySelector('header a[href="' + shown.dataset.path + '"]').setAttribute("aria-current", "page");
    if (place.searchParams.get("de") === "busca") Object.defineProperty(document, "referrer", { value: "https://busca.example/?q=queijo+canastra" });
    const key = place.searchParams.get("chat") ?? localStorage.getItem("chat") ?? "";
    if (place.searchParams.has("chat")) {
      localStorage.setItem("chat", key);
      place.searchParams.delete("chat");
      history.replaceState(null, "", place);
    }
    const script = document.createElement("script");
    script.src = "http://localhost" + (location.port ? ":" + location.port : "") + "${SITE_CHAT_SCRIPT}?w=" + encodeURIComponent(key);
    document.body.append(script);
  </script>
</body>
</html>`;

/**
 * `*.localhost` does not match `localhost` itself, so both are listed.
 */
const here = "http://localhost:* http://*.localhost:* http://localhost http://*.localhost";
// The policy starts from nothing allowed. The inline style and script need 'unsafe-inline', the
// chat's script comes from `localhost` rather than this host, and the frame it creates needs
// `frame-src`.
defineHost(SAMPLE_SITE, {
  type: "text/html",
  body,
  policy: `default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline' ${here}; frame-src ${here}; frame-ancestors 'none'`,
});
