/*
 * Takes grants for outside applications from authorization through use to revocation, and checks
 * what a writing tool proposes. The tests on grants get a token as a signed-in user, then call the
 * endpoint from a context without a user, so that the token alone gives access. One company with
 * its admin, a product and a customer is made once and shared, so the tests build on each other's
 * records: the coffee's price feeds the later quotes, and the first test must leave the tools
 * switched on and the admin unblocked.
 */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { memberOf } from "../../core/access/companies.ts";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { Context as AnyContext } from "../../core/context.ts";
import { TabelaPrecoSchema } from "#schema/tabelapreco/tabelapreco_pb.js";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { outsideTools, toolNamed, type ReadingTool, type Tool } from "./shared/tools.ts";

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja", status: "STATUS_ACTIVE" }]);
  ana = shop.as("loja.admin");
  // The sums further down rest on this price: 1.5 kg at 34.50 makes 51.75.
  ana.records(ProdutoSchema).create({ nome: "Café torrado", situacao: "ATIVO", valorUnitario: 34.5 });
  ana.records(PersonSchema).create({ name: "Padaria Aurora" });
});
afterAll(() => shop.close());

interface Reply {
  result?: { content?: { text: string }[]; tools?: { name: string }[] };
  error?: { message: string };
}

it("lets an application see what it was allowed, until that is taken back", async () => {
  const { accessToken: token, oAuth2Grant } = await shop.call<{ accessToken: string; oAuth2Grant: { id: string } }>(
    ana,
    "POST",
    "/oauth2/grants",
    { clientName: "Planilha", scopes: ["product:read", "users:write"] },
  );
  // No tool has the category users, so that scope is dropped while the other stays.
  expect(oAuth2Grant).toMatchObject({ scopes: ["product:read"] });
  const stranger = new AnyContext(shop.store);
  const ask = (method: string, params = {}) =>
    shop.call<Reply>(stranger, "POST", "/public/mcp", { jsonrpc: "2.0", id: 1, method, params, token });
  // Gives the tool's text or the message of the refusal, so both outcomes can be tested in the
  // same way.
  const use = async (name: string, busca = "") => {
    const { result, error } = await ask("tools/call", { name, arguments: { busca } });
    return result?.content?.[0].text ?? error!.message;
  };
  expect(await use("busca_produto", "café")).toContain("R$ 34,50");
  expect(await use("busca_cliente", "Aurora")).toContain("não tem acesso");
  const messageOf = async (params: object | null) => (await ask("tools/call", params!)).error!.message;
  // Params of null are read as an empty object, so the tool's name is empty and no tool is found.
  expect(await messageOf(null)).toContain("não existe");
  expect(await messageOf({ name: "busca_produto", arguments: { busca: { de: 1 } } })).toContain("deve ser um texto");
  expect((await ask("tools/list")).result!.tools!.every(({ name }) => name.includes("produto"))).toBe(true);
  await shop.call(ana, "POST", "/mcp/config", { mcpConfig: { disabledTools: ["busca_produto"] } });
  // An older page switches another one off.
  const older = { mcpConfig: { disabledTools: ["busca_cliente"] }, seen: { disabledTools: [] } };
  await shop.call(ana, "POST", "/mcp/config", older);
  // The older page had seen an empty list, so its save adds busca_cliente and must not switch
  // busca_produto on again.
  expect(await use("busca_produto", "café")).toContain("desligada");
  // Without this the replaced run below would not be reached, because a disabled tool is refused
  // before it runs.
  await shop.call(ana, "POST", "/mcp/config", { mcpConfig: { disabledTools: [] } });
  const system = shop.system.users;
  // The block lies on the user, not on the grant, so the same token works again once it is lifted.
  system.update(ana.user.id!, { ...ana.user, blockedReason: "Fraude" });
  expect(await use("busca_produto", "café")).toContain("Fraude");
  system.update(ana.user.id!, { ...ana.user, blockedReason: "" });
  // If the access is revoked during a call, the result is not sent.
  const search = outsideTools.find(({ name }) => name === "busca_produto") as ReadingTool;
  // This run revokes the grant and still returns a price. The first check has passed by then, so
  // only the one after the run can hold the price back.
  const run = vi.spyOn(search, "run").mockImplementation(async () => {
    await shop.call(ana, "POST", `/oauth2/grants/${oAuth2Grant.id}/revoke`);
    return { texto: "R$ 34,50", dados: {} };
  });
  expect(await use("busca_produto", "café")).toContain("revogado");
  // The tool object is shared with the endpoint, so the real run has to be put back.
  run.mockRestore();
  expect(await use("busca_produto", "café")).toContain("revogado");
});

it("makes one quote of a request whose answer an application did not hear", async () => {
  const { accessToken: token } = await shop.call<{ accessToken: string }>(ana, "POST", "/oauth2/grants", {
    clientName: "Planilha",
    scopes: ["sales:write"],
  });
  // Calls differ in nothing but the id, so the id alone decides whether one is a repeat.
  const ask = (id: number) =>
    shop.call<Reply>(new AnyContext(shop.store), "POST", "/public/mcp", {
      jsonrpc: "2.0",
      id,
      method: "tools/call",
      params: { name: "cria_orcamento", arguments: { cliente: "Padaria Aurora", itens: "1,5 kg café" } },
      token,
    });
  const text = async (id: number) => (await ask(id)).result!.content![0].text;
  const [first, again, other] = [await text(7), await text(7), await text(8)];
  // Request 7 gives the same text twice, so the second call made no new quote; request 8 has the
  // same arguments but makes its own.
  expect([first.includes("R$ 51,75"), again === first, other === first]).toEqual([true, true, false]);
  // The retry works at any minute.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-12-29T13:39:59Z") });
  try {
    const early = await text(9);
    // A new slot has begun, but the first call was 31 seconds ago, so its number from the slot
    // before is used again.
    vi.setSystemTime("2026-12-29T13:40:30Z");
    expect(await text(9)).toBe(early);
    // Now the slots looked at begin at 13:40 and 13:50, while the quote was made under the one of
    // 13:30, so this is a new request.
    vi.setSystemTime("2026-12-29T13:55:00Z");
    expect(await text(9)).not.toBe(early);
  } finally {
    vi.useRealTimers();
  }
});

it("quotes what the company charges this customer, and to nobody where the name leaves a doubt", async () => {
  const cafe = ana.records(ProdutoSchema).first({ match: { nome: "Café torrado" } })!;
  // Two people share the name and differ in their number; only the first is needed below, for her
  // price table.
  const [maria] = ["52998224725", "11144477735"].map((cpfCnpj) =>
    ana.records(PersonSchema).create({ name: "Maria Silva", cpfCnpj }),
  );
  // The table names the first Maria alone and sets the coffee at 20 instead of 34.50.
  ana.records(TabelaPrecoSchema).create({
    nome: "Da Maria",
    aplicacao: "APLICACAO_AUTOMATICA",
    clientes: [{ clienteId: maria!.id }],
    itens: [{ produtoId: cafe.id, preco: 20 }],
  });
  const quote = toolNamed("cria_orcamento") as Extract<Tool, { level: "write" }>;
  // Calls the tool directly, without grant or endpoint, so the proposal can be seen before
  // anything is made of it.
  const propose = async (cliente: string) => quote.propose(ana, { cliente, itens: "2 café" });
  expect(await outcome(propose("Maria Silva"))).toContain("mais de uma pessoa");
  // The number with its punctuation finds the one person that the name could not, and her own
  // price with her.
  expect((await propose("529.982.247-25")).values).toMatchObject([
    { value: "Maria Silva" },
    { value: expect.stringMatching(/^2 × R\$\s20,00$/) },
  ]);
});

it("the key of somebody who has left opens nothing, also once he is back", async () => {
  const { users } = shop.system;
  const orgs = { loja: memberOf("loja", "admin") };
  const bruno = { name: "Bruno", username: "bruno", email: "b@x.example", orgs, defaultOrgId: "loja" };
  users.create(bruno, "bruno");
  const { accessToken: token } = await shop.call<{ accessToken: string }>(shop.as("bruno"), "POST", "/oauth2/grants", {
    clientName: "Planilha",
    scopes: ["product:read"],
  });
  // Gives just the error's message, so undefined means that the list was sent.
  const list = async () =>
    (await shop.call<Reply>(new AnyContext(shop.store), "POST", "/public/mcp", { id: 1, method: "tools/list", token }))
      .error?.message;
  expect(await list()).toBeUndefined();
  await shop.call(ana, "DELETE", "/users/bruno");
  users.restore("bruno");
  // Writes his membership again, so the refusal that follows comes from the revoked grant and not
  // from a missing place in the company.
  users.update("bruno", { ...users.get("bruno"), ...bruno });
  expect(await list()).toContain("revogado");
});
