/** The page of the simulated providers: for keys, consent and its withdrawal, and phones that scan codes. */
import { OrgSchema } from "#schema/org/org_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { providerCatalog, providerLabel } from "../../../src/modules/integrations/shared/catalog.ts";
import { invalid } from "../../core/errors.ts";
import { definePage, demoPage, escapeHtml } from "../../core/pages.ts";
import { path } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { accountsOf } from "./providerAccounts.ts";
import { accesses, playedKey, withdrawAccess } from "./shared/playedProviders.ts";
import { consent, CONSENT } from "./signIns.ts";
import { changePhone, linkPhone, phones } from "./whatsapp.rules.ts";

/**
 * Deleted companies are left out, so their phones are not passed on to the page.
 */
const companies = (store: Store) =>
  store
    .list(OrgSchema.typeName, "")
    .filter(({ deletedAt }) => !deletedAt)
    .map(({ id }) => id);

path(
  "POST",
  "/public/provedores",
  (body, { store }) => {
    // The page's script sends no `phone`, so its link button uses the fixed number below. Another
    // caller can give its own, which is reduced to digits first.
    const { action, id, org, phone } = body as { action?: string; id?: string; org?: string; phone?: string };
    // The `id` names an access when the action is "withdraw", and a phone's connection otherwise.
    if (!id) throw invalid("Falta dizer qual.", "id");
    // The order matters: "withdraw" and "link" have their own functions, and whatever other action
    // is named goes to `changePhone` unchanged. Without an action nothing happens and the answer
    // is still empty.
    if (action === "withdraw") withdrawAccess(store, id);
    else if (action === "link") linkPhone(store, org ?? "", id, onlyNumber(phone) || "31998765522");
    else if (action) changePhone(store, org ?? "", id, action);
    return {};
  },
  { public: true },
);

path(
  "POST",
  "/public/provedores/consentimento",
  (body, { store }) => {
    // The type is only asserted, so missing fields are turned into empty strings before they reach
    // `consent`.
    const { state, account, challenge } = body as Record<string, string>;
    return { code: consent(store, state ?? "", account ?? "", challenge ?? "") };
  },
  { public: true },
);

const style = `
  body { max-width: 860px; }
  h2 { margin: 28px 0 8px; font-size: 16px; }
  table { width: 100%; border-collapse: collapse; background: var(--card); border: 1px solid var(--line); }
  td { padding: 8px 12px; border-top: 1px solid var(--line); }
  code { font: 12px ui-monospace, monospace; overflow-wrap: anywhere; }
  button { padding: 6px 14px; border: 1px solid var(--line); border-radius: 6px; background: var(--card); color: inherit; font: inherit; cursor: pointer; }
  .main { background: var(--accent); color: var(--on); border: 0; }
  .account { display: flex; align-items: center; justify-content: space-between; gap: 16px; margin-top: 12px; padding: 14px 18px; border: 1px solid var(--line); border-radius: 10px; background: var(--card); }
`;

definePage("/provedores", (store) => {
  // Cells are inserted as HTML because some hold buttons, so callers must escape the plain text
  // they pass.
  const row = (cells: string[]) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join("")}</tr>`;
  const codes = phones(store, companies(store)).map(({ org, id, name, phone, isWaiting, isOff }) => {
    // The script at the end of the page reads these `data-` attributes and posts them back, so
    // their names must match the ones it destructures. `main` is a whole attribute, not a class
    // name.
    const button = (action: string, text: string, main = "") =>
      `<button ${main} data-action="${action}" data-org="${escapeHtml(org)}" data-id="${escapeHtml(id)}">${text}</button>`;
    // A phone that is waiting for its code can read it or let it lapse. Otherwise it can go
    // offline or come back, depending on `isOff`, or be unlinked.
    const steps = isWaiting
      ? [button("link", "Ler o código com o celular", 'class="main"'), button("lapse", "Deixar o código vencer")]
      : [
          isOff ? button("on", "Devolver a internet") : button("off", "Tirar da internet"),
          button("unlink", "Desvincular no celular"),
        ];
    return row([escapeHtml(name), escapeHtml(phone), steps.join(" ")]);
  });
  // Withdrawn accesses are dropped here, so a row disappears when the page reloads after its
  // button was used.
  const granted = accesses(store)
    .filter(({ withdrawn }) => !withdrawn)
    .map(({ id, service, accountName }) =>
      row([
        escapeHtml(providerLabel(service)),
        escapeHtml(accountName),
        `<button data-action="withdraw" data-id="${escapeHtml(id)}">Retirar o acesso</button>`,
      ]),
    );
  // Providers whose main way is OAuth have no row here, since access to them starts on the consent
  // page below. Those without a type are skipped too.
  const keys = providerCatalog
    .filter(({ authenticationType }) => authenticationType && authenticationType !== "AUTHENTICATION_TYPE_OAUTH2")
    .map(({ service = "", name = "" }) => {
      // Escaped once for both the text and the attribute. The browser decodes the attribute again,
      // so the copied text is the key itself.
      const key = escapeHtml(playedKey(store, service));
      return row([escapeHtml(name), `<code>${key}</code>`, `<button data-copy="${key}">Copiar</button>`]);
    });
  // The rows are built on the server, so the script reloads the page after a successful action to
  // show the new state, and shows the message of a refusal. Copy buttons carry no action and stop
  // before the request.
  return demoPage({
    title: "Provedores de demonstração",
    intro:
      "Aqui ficam as chaves que os provedores dariam à sua empresa, e os acessos que as contas deles abriram. Nada sai desta máquina.",
    body: `${codes.length ? `<h2>Celulares</h2><table>${codes.join("")}</table>` : ""}
      ${granted.length ? `<h2>Acessos autorizados</h2><table>${granted.join("")}</table>` : ""}
      <h2>Chaves de teste</h2><table>${keys.join("")}</table>`,
    style,
    script: `document.addEventListener("click", async ({ target }) => {
      const { copy, action, id, org } = target.dataset;
      if (copy) { await navigator.clipboard.writeText(copy); target.textContent = "Copiada"; }
      if (!action) return;
      const answer = await fetch("/api/public/provedores", { method: "POST", body: JSON.stringify({ action, id, org }) });
      if (answer.ok) location.reload(); else alert((await answer.json()).message);
    });`,
  });
});

// The server reads only `service` from the address. The script takes `state` and `code_challenge`
// from the same address in the browser.
definePage(CONSENT, (_store, request) => {
  // A request's `url` holds just the path and query, so `URL` needs some base to parse it. The
  // host is not used.
  const query = new URL(request.url ?? "", "http://localhost").searchParams;
  const service = query.get("service") ?? "";
  const name = escapeHtml(providerLabel(service));
  // A service without OAuth accounts leaves only the button to refuse.
  const accounts = accountsOf(service).map(
    (account) => `<div class="account"><div><strong>${escapeHtml(account.name ?? "")}</strong>
    <div class="intro">${escapeHtml(account.description ?? "")}</div></div><button class="main" data-account="${escapeHtml(account.id ?? "")}">Autorizar</button></div>`,
  );
  // Authorizing posts the account, `state` and challenge, then takes the returned code to
  // `/oauth/callback`. Refusing goes there directly with `access_denied`. Both carry `state`, and
  // `location.replace` keeps this page out of the browser's history.
  return demoPage({
    title: `Entrar em ${name}`,
    intro: `O sistema pede acesso à sua conta de ${name}: ler o perfil e publicar em seu nome. Escolha com qual conta.`,
    body: `${accounts.join("")}<p><button data-refuse>Recusar</button></p>`,
    style,
    // Like real providers, the page cuts its link to the window that opened it.
    script: `window.opener = null;
      const query = new URLSearchParams(location.search);
      const back = (answer) => location.replace("/oauth/callback?" + new URLSearchParams({ ...answer, state: query.get("state") }));
      document.addEventListener("click", async ({ target }) => {
        if ("refuse" in target.dataset) back({ error: "access_denied" });
        if (!target.dataset.account) return;
        const answer = await fetch("/api/public/provedores/consentimento", { method: "POST",
          body: JSON.stringify({ state: query.get("state"), account: target.dataset.account, challenge: query.get("code_challenge") }) });
        const read = await answer.json();
        if (answer.ok) back({ code: read.code }); else alert(read.message);
      });`,
  });
});
