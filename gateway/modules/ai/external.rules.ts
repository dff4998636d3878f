/** OAuth access of outside applications, within the user's own permissions and what he allowed. */
import { randomBytes } from "node:crypto";
import { GrantService, OAuth2GrantSchema, type OAuth2GrantJson } from "#schema/oauth2/grants_pb.js";
import { McpService, type McpConfigJson } from "#schema/mcp/mcp_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { joinChanges } from "../../../src/core/services/bothChanged.ts";
import { Context, enterOrg } from "../../core/context.ts";
import { forbidden, invalid, notFound, Refusal } from "../../core/errors.ts";
import { doneAt } from "../../core/once.ts";
import { demoPage, definePage, publicAddress } from "../../core/pages.ts";
import { isObject, type Json, type JsonObject } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { path, rule } from "../../core/rules.ts";
import type { Store } from "../../core/store.ts";
import { digest } from "../../core/digest.ts";
import { endsWithLeaving, leavesBehind } from "../identity/shared/leaving.ts";
import { callAsUser } from "./shared/asUser.ts";
import { outsideTools as tools, type Tool, type ToolCategory } from "./shared/tools.ts";

const TOKEN = "gateway.GrantToken";
const CONFIG = "gateway.McpConfig";
/**
 * Searches the list of tools for outside applications, so a name missing from that list gives
 * undefined and callTool answers that the tool does not exist.
 */
const toolNamed = (name: string) => tools.find((tool) => tool.name === name);
const grants = (context: Context) => context.records(OAuth2GrantSchema);

/**
 * A company that has saved nothing yet gets an empty list, so no tool counts as switched off for
 * it.
 */
const configOf = ({ store, orgId }: Context): McpConfigJson =>
  (store.get(CONFIG, orgId, "config")?.data as McpConfigJson | undefined) ?? { disabledTools: [] };
const categories = new Set<string>(tools.map(({ category }) => category));
/**
 * Drops repeats and scopes whose group is not the category of some tool or whose level is neither
 * read nor write. With product as a category and users not one, ["product:read", "product:read",
 * "users:write"] becomes ["product:read"].
 */
const cleanScopes = (scopes: string[]) =>
  [...new Set(scopes)].filter((scope) => {
    const [group, level] = scope.split(":");
    return categories.has(group) && (level === "read" || level === "write");
  });

rule(McpService.method.getInfo, () => ({
  name: "orbiva",
  version: "1.0",
  protocolVersion: "2025-06-18",
  url: publicAddress("/api/public/mcp"),
  authorizationUrl: publicAddress("/ia/acesso-externo"),
}));
rule(McpService.method.listTools, () => ({
  tools: tools.map(({ name, title, description, category, level }) => ({ name, title, description, category, level })),
}));
rule(McpService.method.getConfig, (_request, context) => ({ mcpConfig: configOf(context) }));
rule(McpService.method.setConfig, ({ mcpConfig, seen }, context) => {
  const sent = [...new Set(mcpConfig?.disabledTools ?? [])];
  // With seen, the sent list is joined to the stored one, so a switch made by another page in
  // between is kept: seen [], sent [busca_cliente] and stored [busca_produto] leave busca_produto
  // off too. Without seen, the sent list replaces the stored one.
  const joined = seen ? joinChanges(seen.disabledTools ?? [], sent, configOf(context).disabledTools ?? []) : sent;
  // Names that no tool has are dropped before saving, so a typing error or an old name does not
  // stay in the settings.
  const disabledTools = joined.filter(toolNamed);
  context.store.put(CONFIG, context.orgId, { id: "config", data: { disabledTools } });
  return { mcpConfig: { disabledTools } };
});

rule(GrantService.method.list, (_request, context) => ({
  oAuth2GrantList: grants(context)
    .list()
    .filter(({ revoked }) => !revoked),
}));
/**
 * The grant is marked and kept, not deleted. The token's entry stays as well; enter reads the mark
 * at the next call and refuses.
 */
const revoke = (context: Context, id: string) =>
  void grants(context).update(id, { ...grants(context).get(id), revoked: true });

rule(GrantService.method.revoke, ({ id = "" }, context) => {
  revoke(context, id);
  return {};
});

/**
 * Serves both hooks below, so the number announced before a user leaves is counted over the same
 * grants that are then revoked.
 */
const openGrantsOf = (context: Context, userId: string) =>
  grants(context)
    .list({ match: { userId } })
    .filter(({ revoked }) => !revoked);
leavesBehind((context, userId) => {
  const count = openGrantsOf(context, userId).length;
  return count
    ? countText(count, "aplicativo externo, que perde o acesso", "aplicativos externos, que perdem o acesso")
    : "";
});
// The mark stays on the grants, so bringing the user back later does not open his old tokens
// again.
endsWithLeaving((context, userId) => openGrantsOf(context, userId).forEach(({ id }) => revoke(context, id!)));
// The new list replaces the old one as a whole. A token's entry only points to its grant, so the
// change reaches tokens already handed out at their next call.
rule(GrantService.method.setScopes, ({ id = "", scopes = [] }, context) => ({
  oAuth2Grant: grants(context).update(id, { ...grants(context).get(id), scopes: cleanScopes(scopes) }),
}));
rule(GrantService.method.authorize, ({ clientName = "", scopes = [] }, context) => {
  // Cleaning comes before the test for emptiness, so a request that names nothing but unknown
  // groups is refused like one that names none.
  const allowed = cleanScopes(scopes);
  if (!clientName.trim()) throw invalid("Diga qual é o aplicativo.", "clientName");
  if (!allowed.length) throw invalid("Escolha ao menos um grupo de dados.", "scopes");
  // The grant and the token's entry belong together: a grant without its entry could be listed but
  // not used, so both are written in one transaction.
  return context.transaction(() => {
    const { id: userId, name: userName } = context.user;
    const oAuth2Grant = grants(context).create({
      clientName: clientName.trim().slice(0, 80),
      scopes: allowed,
      userId,
      userName,
    });
    // 24 random bytes become 32 base64url characters after the prefix, with no padding.
    const accessToken = `mcp-${randomBytes(24).toString("base64url")}`;
    // A call brings nothing but the token, so the entry must carry the company and the grant;
    // enter reads from it whose records to open.
    context.store.put(TOKEN, "", { id: digest(accessToken), data: { org: context.orgId, grant: oAuth2Grant.id! } });
    // The token is shown only now; just its digest is stored.
    return { oAuth2Grant, accessToken };
  });
});

/** The context of the user behind a token, if token, user and company are still valid. */
function enter(store: Store, token: string): { context: Context; grant: OAuth2GrantJson } {
  // Each step runs only if the one before found something. An unknown token, a missing or revoked
  // grant and a missing user therefore end in the same refusal, and the caller is not told which
  // it was.
  const found = store.get(TOKEN, "", digest(token))?.data as { org: string; grant: string } | undefined;
  // This first context has no user and serves to look up the grant and its owner. The tools get
  // the context built at the end, which acts as that owner.
  const system = found && new Context(store, { orgId: found.org });
  const grant = system && grants(system).find(found.grant);
  const user = grant && system.users.find(grant.userId ?? "");
  if (!grant || grant.revoked || !user)
    throw new Refusal(401, "ACCESS_REVOKED", "O acesso deste aplicativo foi revogado.");
  enterOrg(store, user, found.org);
  return { context: new Context(store, { user, orgId: found.org }), grant };
}

/**
 * Write includes read: sales:write admits tools of both levels, while sales:read admits only
 * reading ones.
 */
const mayUse = (grant: OAuth2GrantJson, category: ToolCategory, level: string) =>
  (grant.scopes ?? []).some(
    (scope) => scope === `${category}:write` || (level === "read" && scope === `${category}:read`),
  );

function admitTool(
  store: Store,
  token: string,
  { name, title, category, level }: Tool,
): { context: Context; grant: OAuth2GrantJson } {
  // Token, company switch and scopes are checked in this order, and read from the store each time.
  // callTool depends on that when it calls this again after an await.
  const { context, grant } = enter(store, token);
  if (configOf(context).disabledTools?.includes(name))
    throw forbidden(`A ferramenta "${title}" está desligada nesta empresa.`);
  if (!mayUse(grant, category, level)) throw forbidden(`Este aplicativo não tem acesso a "${title}".`);
  return { context, grant };
}

/** Time in which a repeated request with the same number gets the first answer (idempotency). */
const AGAIN = 10 * 60_000;

async function callTool(
  store: Store,
  token: string,
  name: string,
  args: Record<string, string>,
  requestId: Json,
): Promise<string> {
  const tool = toolNamed(name);
  if (!tool) {
    // The token is checked even for an unknown name, so only a caller with valid access learns
    // which tools do not exist.
    enter(store, token);
    throw notFound(`A ferramenta "${name}" não existe.`);
  }
  const { context, grant } = admitTool(store, token, tool);
  // Written before the tool runs, so a call that fails afterwards also counts as a use.
  grants(context).update(grant.id!, { ...grant, lastUsedAt: new Date().toISOString() }, { version: false });
  // Check the access again after the tool has run: it may have been revoked meanwhile.
  if (tool.level === "read") {
    const { texto } = await tool.run(context, args);
    admitTool(store, token, tool);
    return texto;
  }
  // A writing tool first only describes its request. The second check stands before callAsUser
  // sends it, so a grant revoked while the proposal was being made changes nothing.
  const { verb, path: target, body } = await tool.propose(context, args);
  admitTool(store, token, tool);
  // Time is cut into slots of ten minutes, counted from the epoch. The slot is part of the
  // request's number, so an application may use the same id again for a new request later.
  const turn = Math.floor(Date.now() / AGAIN);
  // Gives the numbers that this request has in the previous slot and in the current one. Tool and
  // arguments are part of them, so the same id with other arguments is another request.
  const [before = "", now = ""] = [turn - 1, turn].map(
    (one) => `mcp-${digest(JSON.stringify([grant.id, requestId, name, args, one]))}`,
  );
  // A retry may fall just past the edge of a slot. First sent at 13:39:59 and again at 13:40:30,
  // it finds its earlier number done 31 seconds ago and uses it again. A number never done counts
  // as done at 0, which is far too old.
  const isAgain = Date.now() - (doneAt(context, before) ?? 0) < AGAIN;
  // Without an id nothing tells a retry from a second request, so each such call gets a number of
  // its own.
  const number = requestId === null ? `mcp-${newId()}` : isAgain ? before : now;
  return tool.done(await callAsUser(context, verb, target, body, number)).text;
}

/** Reads the arguments of a tool; anything but texts is refused or converted. */
function argumentsOf(sent: Json | undefined): Record<string, string> {
  if (sent === undefined || sent === null) return {};
  if (!isObject(sent)) throw invalid("Os argumentos da ferramenta devem ser um objeto.");
  return Object.fromEntries(
    Object.entries(sent).map(([name, value]) => {
      // Arrays are objects too, so they are refused here as well.
      if (typeof value === "object" && value !== null) throw invalid(`O argumento "${name}" deve ser um texto.`);
      // Numbers and booleans become their text, 1.5 for instance "1.5", and null becomes an empty
      // text.
      return [name, String(value ?? "")];
    }),
  );
}

const textOf = (value: Json | undefined) => (typeof value === "string" ? value : "");

/** The endpoint for applications (MCP): JSON-RPC with the token in the header or the body. */
path(
  "POST",
  "/public/mcp",
  async (body, context) => {
    // A missing id, null, an object or an array all become null, which callTool takes as a request
    // that cannot be recognised when repeated.
    const id = typeof body.id === "object" ? null : (body.id ?? null);
    const method = textOf(body.method);
    const params = isObject(body.params) ? body.params : {};
    // A token in the body wins over the one that came with the caller.
    const access = textOf(body.token) || context.caller.token || "";
    const reply = (result: JsonObject) => ({ jsonrpc: "2.0", id, result }) as JsonObject;
    try {
      // The handshake and ping are answered without looking at the token; tools/list and
      // tools/call check it through enter.
      if (method === "initialize")
        return reply({
          protocolVersion: "2025-06-18",
          serverInfo: { name: "orbiva", version: "1.0" },
          capabilities: { tools: {} },
        });
      if (method === "ping") return reply({});
      // Notifications need no answer.
      if (method.startsWith("notifications/")) return {};
      if (method === "tools/list") {
        const { context: own, grant } = enter(context.store, access);
        const disabled = configOf(own).disabledTools ?? [];
        // Uses the same two conditions as admitTool, so an application is not shown tools that a
        // call would refuse.
        const open = tools.filter((tool) => !disabled.includes(tool.name) && mayUse(grant, tool.category, tool.level));
        // Parameters are declared as strings because argumentsOf hands the tools nothing but
        // texts.
        return reply({
          tools: open.map(({ name, title, description, parameters = {} }) => ({
            name,
            title,
            description,
            inputSchema: {
              type: "object",
              properties: Object.fromEntries(
                Object.entries(parameters).map(([key, text]) => [key, { type: "string", description: text }]),
              ),
            },
          })),
        });
      }
      // -32601 is the JSON-RPC code for an unknown method.
      if (method !== "tools/call")
        return { jsonrpc: "2.0", id, error: { code: -32601, message: `Método desconhecido: ${method}` } } as JsonObject;
      return reply({
        content: [
          {
            type: "text",
            text: await callTool(context.store, access, textOf(params.name), argumentsOf(params.arguments), id),
          },
        ],
      });
    } catch (error) {
      // A refusal becomes a JSON-RPC error with its status as the code, such as 401 for a revoked
      // grant. Other errors are thrown on, so faults of the program are not reported as refusals.
      if (!(error instanceof Refusal)) throw error;
      return { jsonrpc: "2.0", id, error: { code: error.status, message: error.message } } as JsonObject;
    }
  },
  { public: true },
);

// Plays the outside application: the link asks for access with name and scopes in the query, and
// the form sends the token in the body, with busca as the one argument whichever tool is chosen.
definePage("/aplicativo-ia", () =>
  demoPage({
    title: "Planilha Inteligente",
    intro:
      "Assim trabalha um aplicativo de IA de outra empresa. Ele pede acesso, recebe uma chave e chama as ferramentas que ela abre.",
    body: `<p><a href="/ia/acesso-externo?aplicativo=Planilha%20Inteligente&escopos=product:read">Pedir acesso aos produtos</a></p>
      <form><input name="token" placeholder="Chave de acesso" aria-label="Chave de acesso"> <select name="tool">${tools.map(({ name, title }) => `<option value="${name}">${title}</option>`).join("")}</select>
      <input name="search" placeholder="Busca" aria-label="Busca"> <button>Chamar</button></form><pre></pre>`,
    style:
      "body { max-width: 760px; } input, select, button { padding: 8px; font: inherit; } pre { white-space: pre-wrap; }",
    script: `document.querySelector("form").addEventListener("submit", async (event) => {
      event.preventDefault();
      const { token, tool, search } = event.target;
      const answer = await fetch("/api/public/mcp", { method: "POST", body: JSON.stringify({ jsonrpc: "2.0", id: 1, method: "tools/call", token: token.value, params: { name: tool.value, arguments: { busca: search.value } } }) });
      const { result, error } = await answer.json();
      document.querySelector("pre").textContent = error ? "Recusado: " + error.message : result.content[0].text;
    });`,
  }),
);
