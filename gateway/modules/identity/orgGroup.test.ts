/*
 * Exercises groups of companies end to end against a real store in a temporary folder. A fresh
 * store with three companies is made before each test; its main user administers loja and filial
 * but is only a cashier in alheia, which serves as the outsider. Requests go through the routes
 * when permissions and rules matter, while direct record access sets up data or looks at the other
 * company. The tests first form and dissolve groups, then follow copied records, and finally
 * compare data that existed before the group.
 */
import "../../core/zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, describe, expect, it } from "vitest";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { CartaCreditoSchema } from "#schema/cartacredito/carta_credito_pb.js";
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import type { GetOrgGroupResponseJson, OrgGroupJson, VerifyOrgGroupResponseJson } from "#schema/org/org_group_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type DeleteResponseJson, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { TributacaoSchema } from "#schema/tributacao/tributacao_pb.js";
import { createCompany, memberOf } from "../../core/access/companies.ts";
import { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import { demandCredit } from "../titles/shared/creditLimit.ts";
import { makeTitles } from "../titles/shared/titles.ts";
import "./org.rules.ts";
import "./orgGroup.rules.ts";
import "../people/person.rules.ts";
import "../people/uses.rules.ts";
import "../products/copies.rules.ts";

/**
 * One folder serves the whole run; each test gets a numbered subfolder in it.
 */
const folder = mkdtempSync(join(tmpdir(), "orbiva-groups-"));
let store: Store;
let dono: Context;
/**
 * The static imports above run before this line, so the rule files have already been loaded when
 * the routes are looked up.
 */
const { findRoute } = await import("../../core/routes.ts");

/**
 * Takes the path of a request: find the route, admit the context, run the rule. The default
 * context is evaluated at each call, so it is the current test's user and not one from an earlier
 * store.
 */
async function call<T = JsonObject>(verb: string, path: string, body: object = {}, context = dono): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  context.admit(route);
  return (await route.run(body as JsonObject, parameters, context)) as T;
}
/**
 * Turns a refusal into its message. A call that goes through gives "done", so a test that expects
 * a refusal fails with a readable difference.
 */
const refusal = (promise: Promise<unknown>): Promise<string> =>
  promise.then(
    () => "done",
    (error: Refusal) => error.message,
  );

let round = 0;
beforeEach(() => {
  // The store of the previous test is closed first; before the first test there is none, hence the
  // optional call.
  store?.close();
  store = new Store(join(folder, String(++round)));
  const system = new Context(store);
  for (const id of ["loja", "filial", "alheia"]) createCompany(system, { id, name: `Empresa ${id}`, cpfCnpj: id });
  const orgs = {
    loja: memberOf("loja", "admin"),
    filial: memberOf("filial", "admin"),
    alheia: memberOf("alheia", "cashier"),
  };
  // Works in loja by default; tests that need the view from filial build another context.
  dono = new Context(store, {
    user: system.users.create({ name: "Dono", email: "dono@loja.example", orgs }),
    orgId: "loja",
  });
});
// The last store has no following test to close it, so that happens here before its folder is
// removed.
afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

const group: OrgGroupJson = {
  name: "Grupo",
  orgIds: ["loja", "filial"],
  sync: [{ collection: "ORG_GROUP_COLLECTION_PESSOA" }],
};
/**
 * The changes replace whole properties: a test that passes sync gets exactly that list, not an
 * addition to the register of people.
 */
const save = (changes: OrgGroupJson = {}, context = dono) =>
  call<{ group: OrgGroupJson }>("POST", "/org-group", { group: { ...group, ...changes } }, context);
/**
 * Opens the register of any company directly, without a route or its permission checks.
 */
const people = (orgId: string) => dono.records(PersonSchema, orgId);
/**
 * Creates through the route, always in loja, so that whatever appears in filial has been copied
 * there.
 */
const add = async (person: PersonJson) => (await call<{ person: PersonJson }>("POST", "/pessoas", { person })).person;

describe("a group of companies", () => {
  // The cases stop at different checks. Loja given twice shrinks to one company. Alheia is named
  // in the refusal because the user is a member there, while the unknown company is refused
  // without a name. Filial with alheia fails for lacking the current company before permissions
  // are even looked at.
  it.each<[string, OrgGroupJson, RegExp]>([
    ["one company", { orgIds: ["loja", "loja"] }, /pelo menos duas/],
    ["a company in which the user configures nothing", { orgIds: ["loja", "alheia"] }, /Empresa alheia/],
    ["a company that does not exist", { orgIds: ["loja", "nenhuma"] }, /todas as empresas/],
    ["others without the current company", { orgIds: ["filial", "alheia"] }, /empresa atual/],
    ["a name of one letter", { name: "G" }, /pelo menos 2/],
    ["a register twice", { sync: [group.sync![0], group.sync![0]] }, /uma vez/],
  ])("is not made of %s", async (_what, changes, message) => {
    expect(await refusal(save(changes))).toMatch(message);
    // A refused save must leave no trace in the company's record either.
    expect(dono.orgs.get("loja").groupId).toBe("");
  });

  it("is known to its companies, and forgotten once undone", async () => {
    const { id } = (await save()).group;
    expect([dono.orgs.get("filial").groupId, dono.orgs.get("alheia").groupId]).toEqual([id, ""]);
    // The same user, now working in filial, so the group is seen and later dissolved from a
    // company other than the one that made it.
    const other = new Context(store, { ...dono.caller, orgId: "filial" });
    const { group: seen, orgs } = await call<GetOrgGroupResponseJson>("GET", "/org-group", {}, other);
    // The companies come back in the order of the group's orgIds.
    expect([seen!.id, orgs!.map((org) => org.id)]).toEqual([id, ["loja", "filial"]]);
    await call("DELETE", "/org-group", {}, other);
    expect(dono.orgs.get("loja").groupId).toBe("");
    expect((await call<GetOrgGroupResponseJson>("GET", "/org-group")).group).toBeUndefined();
  });

  it("does not take a company from another group", async () => {
    await save();
    createCompany(new Context(store), { id: "nova", name: "Empresa nova" });
    // The user must administer nova as well, so that the refusal can come only from filial's
    // existing group and not from missing rights.
    const user = dono.users.update(dono.user.id!, {
      ...dono.user,
      orgs: { ...dono.user.orgs, nova: memberOf("nova", "admin") },
    });
    // Nova has no group, so this save is a creation with an empty id, and filial's groupId of the
    // first group counts as foreign.
    expect(await refusal(save({ orgIds: ["nova", "filial"] }, new Context(store, { user, orgId: "nova" })))).toMatch(
      /filial já faz parte/,
    );
  });
});

describe("shared registers", () => {
  it("keep a record alike in all companies, but for what each has of its own", async () => {
    await save();
    const { id = "" } = await add({ name: "Marina", cliente: { limiteCredito: 500 } });
    // The status belongs to each company: marking Marina inactive in loja must not reach filial.
    people("loja").update(id, { ...people("loja").get(id), status: "PERSON_STATUS_INACTIVE" });
    const there = people("filial").get(id);
    expect(there.status).not.toBe("PERSON_STATUS_INACTIVE");
    expect(there).toMatchObject({ name: "Marina", cliente: { limiteCredito: 500 } });
    // One update carries a shared and an own value: the new name arrives in loja, the debt of 120
    // does not.
    people("filial").update(id, { ...there, name: "Marina Reis", cliente: { ...there.cliente, saldoDevedor: 120 } });
    expect(people("loja").get(id)).toMatchObject({ name: "Marina Reis", cliente: { saldoDevedor: 0 } });
    // Alheia is outside the group and must not receive the person at all.
    expect(people("alheia").find(id)).toBeUndefined();
    // Nothing but the debt changes there, so the other company has no new version.
    const versions = people("loja").versions(id).length;
    people("filial").update(id, { ...people("filial").get(id), cliente: { limiteCredito: 500, saldoDevedor: 90 } });
    expect(people("loja").versions(id)).toHaveLength(versions);
  });

  it("take over what decides on money from whoever decides on it there, too", async () => {
    await save();
    const { id = "" } = await add({ name: "Rui", cliente: { limiteCredito: 100 } });
    const user = dono.users.create({ name: "Gerente", orgs: { filial: memberOf("filial", "admin") } });
    // The manager administers only filial, so he has no say over credit in loja.
    const gerente = new Context(store, { user, orgId: "filial" });
    // The mask lists the top-level properties of the given person, so a change of obs sends
    // nothing about the credit limit.
    const change = (person: PersonJson, context = gerente) =>
      call("PUT", `/pessoas/${id}`, { person, updateMask: { paths: Object.keys(person) } }, context);
    const limits = () => ["loja", "filial"].map((orgId) => people(orgId).get(id).cliente?.limiteCredito);
    expect(limits()).toEqual([100, 100]);
    await change({ cliente: { limiteCredito: 50_000 } });
    // The limit of 50,000 stays in filial, because whoever set it may not decide on credit in
    // loja, which keeps its 100.
    expect(limits()).toEqual([100, 50_000]);
    // What else changes in the record leaves both as they are.
    await change({ obs: "Entregar de manhã" });
    await change({ name: "Rui Prado" }, dono);
    expect([limits(), people("loja").get(id).obs]).toEqual([[100, 50_000], "Entregar de manhã"]);
    // The owner administers both companies, so his 300 replaces both limits, including the one
    // that filial had set for itself.
    await change({ cliente: { limiteCredito: 300 } }, dono);
    expect(limits()).toEqual([300, 300]);
  });

  it("consume one credit limit together where the group says so", async () => {
    const { id } = (await save()).group;
    const { id: customer = "" } = await add({ name: "Marina", cliente: { limiteCredito: 500 } });
    // The debt of 450 arises in filial, while the credit is asked for in loja.
    makeTitles(new Context(store, { orgId: "filial" }), { tipo: "rec", origem: "PEDIDO", origemId: "1" }, [
      { key: "1", descricao: "Venda", valor: 450, pessoaId: customer },
    ]);
    // Amounts are passed in cents here, whereas the limit is in whole units: 500_00 is the full
    // limit of 500, and it passes because filial's debt does not count yet.
    expect(() => demandCredit(dono, customer, 500_00)).not.toThrow();
    // The id is needed, since saving is refused when it differs from the stored group's.
    await save({ id, creditLimit: "ORG_GROUP_CREDIT_LIMIT_GROUP_TOTAL" });
    // With the shared limit, 500 less the 450 owed in filial leaves 50, so exactly 50_00 still
    // passes and one cent more is refused below.
    expect(() => demandCredit(dono, customer, 50_00)).not.toThrow();
    const { person } = await call<{ person: PersonJson }>("GET", `/pessoas/${customer}`);
    expect(person.cliente?.creditoDisponivel).toBe(50);
    expect(() => demandCredit(dono, customer, 50_01)).toThrow(
      "50,00 de crédito disponível, descontado o que deve nas outras empresas",
    );
  });

  it("keep each person in the company's own group of that name", async () => {
    // Both companies have a group called Atacado, but under different ids, so copying grupoId
    // unchanged would point to nothing in filial.
    const [here, there] = ["loja", "filial"].map(
      (orgId) => dono.records(GrupoPessoaSchema, orgId).create({ nome: "Atacado" }).id,
    );
    await save();
    const { id = "" } = await add({ name: "Marina", grupoId: here, grupoNome: "Atacado" });
    expect(people("filial").get(id).grupoId).toBe(there);
    // The existing group was used; no second one of the same name was made.
    expect(dono.records(GrupoPessoaSchema, "filial").list()).toHaveLength(1);
  });

  it("leave each company's salespeople their customers", async () => {
    await save();
    const [ana, caio] = await Promise.all(
      ["loja", "filial"].map(async (orgId) => {
        // Each salesperson is tied to a user who belongs to one company only, which decides for
        // whom that person sells. Both are still created in loja and copied, so both exist as
        // people everywhere.
        const user = dono.users.create({ name: orgId, orgs: { [orgId]: memberOf(orgId, "admin") } });
        return (await add({ name: `De ${orgId}`, usuarioId: user.id, tags: [{ value: "salesman" }] })).id!;
      }),
    );
    const { id = "" } = await add({ name: "Rui", cliente: { vendedorId: ana } });
    const sellers = () => ["loja", "filial"].map((orgId) => people(orgId).get(id).cliente?.vendedorId ?? "");
    // Ana does not sell for filial, and on the first copy filial has no salesperson of its own to
    // keep, so the field is empty there.
    expect(sellers()).toEqual([ana, ""]);
    people("filial").update(id, { ...people("filial").get(id), cliente: { vendedorId: caio } });
    // Changing the name in loja sends Ana along again; filial takes the name but keeps Caio.
    people("loja").update(id, { ...people("loja").get(id), name: "Rui Prado" });
    expect([...sellers(), people("filial").get(id).name]).toEqual([ana, caio, "Rui Prado"]);
    // Bia has no user that would bind her to one company, so she is accepted in both and replaces
    // Ana and Caio.
    const both = (await add({ name: "Bia", tags: [{ value: "salesman" }] })).id!;
    people("loja").update(id, { ...people("loja").get(id), cliente: { vendedorId: both } });
    expect(sellers()).toEqual([both, both]);
  });

  it("delete and restore everywhere", async () => {
    await save();
    const { id = "" } = await add({ name: "Marina" });
    // By default a deletion covers the whole group, so there is no warning that the record remains
    // elsewhere.
    expect((await call<DeleteResponseJson>("DELETE", `/pessoas/${id}`)).avisos).toEqual([]);
    expect(people("filial").find(id)).toBeUndefined();
    // Restoring in loja alone must bring the copy in filial back as well.
    people("loja").restore(id);
    expect(people("filial").find(id)?.name).toBe("Marina");
  });

  it("delete nothing that another company lives on", async () => {
    await save();
    const seller = await add({ name: "Bia", tags: [{ value: "salesman" }] });
    const customer = { name: "Rui", cliente: { vendedorId: seller.id } };
    // Creates the customer from filial, so that loja gets him as a copy.
    await call("POST", "/pessoas", { person: customer }, new Context(store, { ...dono.caller, orgId: "filial" }));
    const own = people("loja").first({ match: { name: "Rui" } })!;
    people("loja").update(own.id!, { ...own, cliente: {} });
    const theirs = people("filial").get(own.id!);
    // Writes straight to the store, past the copying between companies. The link from customer to
    // salesperson thus exists only in filial, and the refusal below must come from there.
    store.put(PersonSchema.typeName, "filial", { id: own.id!, data: { ...theirs, ...customer } as JsonObject });
    expect(await refusal(call("DELETE", `/pessoas/${seller.id}`))).toContain("em uso em Empresa filial: o cliente");
    // Now the customer himself is used in filial, by a title, although loja has nothing that
    // refers to him.
    makeTitles(new Context(store, { orgId: "filial" }), { tipo: "rec", origem: "PEDIDO", origemId: "1" }, [
      { key: "1", descricao: "Venda", valor: 450, pessoaId: own.id },
    ]);
    expect(await refusal(call("DELETE", `/pessoas/${own.id}`))).toContain('em uso em Empresa filial: a conta nº "1"');
  });

  it("keep whoever has credit to spend or sells in another company", async () => {
    await save();
    const there = new Context(store, { orgId: "filial" });
    // Three people with one reason each to be kept: an open credit letter, a sale just closed and
    // a sale still pending.
    const [owed, selling, begun] = [
      await add({ name: "Marina" }),
      await add({ name: "Bia" }),
      await add({ name: "Eva" }),
    ];
    there.records(CartaCreditoSchema).create({ numero: 7, pessoa: { id: owed.id }, situacao: "ABERTA", saldo: 289 });
    const dataHoraFechamento = new Date().toISOString();
    there.records(PedidoSchema).create({ numero: 9, vendedor: { id: selling.id }, dataHoraFechamento });
    there.records(PedidoSchema).create({ numero: 10, vendedor: { id: begun.id }, situacao: "PENDENTE" });
    // All deletions are asked for in loja, so each refusal has to name filial and the kind of
    // record that holds the person there.
    for (const [{ id }, why] of [
      [owed, "a carta de crédito nº"],
      [selling, "a venda nº"],
      [begun, "a venda nº"],
    ] as const)
      expect(await refusal(call("DELETE", `/pessoas/${id}`))).toContain(`em uso em Empresa filial: ${why}`);
  });

  it("leave it to each company what it sells, and copy no product beside another one with its code", async () => {
    // Replaces the list of registers, so in this group products are shared and people are not.
    await save({ sync: [{ collection: "ORG_GROUP_COLLECTION_PRODUTO" }] });
    const products = (orgId: string) => dono.records(ProdutoSchema, orgId);
    const variations = { p: { displayName: "P", quantity: 3 } };
    const [ours, theirs] = ["loja", "filial"].map((orgId) =>
      dono.records(TributacaoSchema, orgId).create({ nome: "Revenda" }),
    );
    const { id = "" } = products("loja").create({
      nome: "Areia",
      codigoProduto: "2001",
      situacao: "ATIVO",
      variations,
      quantidadeMinima: 20,
      tributacaoId: ours!.id,
      tributacaoNome: "Revenda",
    });
    // A first copy takes over the status and the minimum stock, but its tax profile is filial's
    // own one of the same name.
    expect(products("filial").get(id)).toMatchObject({
      situacao: "ATIVO",
      tributacaoId: theirs!.id,
      quantidadeMinima: 20,
    });
    // A small shop keeps less in stock.
    products("filial").update(id, { ...products("filial").get(id), quantidadeMinima: 2 });
    expect(products("loja").get(id).quantidadeMinima).toBe(20);
    // Only the name is common property here; the product and its variation are withdrawn from sale
    // in loja alone.
    const given = { nome: "Areia fina", situacao: "INATIVO", variations: { p: { displayName: "P", active: false } } };
    products("loja").update(id, { ...products("loja").get(id), ...given });
    expect(products("filial").get(id)).toMatchObject({ nome: "Areia fina", situacao: "ATIVO" });
    expect(products("filial").get(id).variations!.p!.active).not.toBe(false);
    // Only one of them has this category, by which it finds the taxes.
    const { id: categoriaId } = dono.records(CategoriaSchema, "loja").create({ nome: "Pedras" });
    // Filial has no category called Pedras. Its later price change must reach loja without wiping
    // out the category there.
    products("loja").update(id, { ...products("loja").get(id), categoriaId, categoriaNome: "Pedras" });
    products("filial").update(id, { ...products("filial").get(id), valorUnitario: 9 });
    expect(products("loja").get(id)).toMatchObject({ valorUnitario: 9, categoriaId, categoriaNome: "Pedras" });
    const verify = () => call<VerifyOrgGroupResponseJson>("POST", "/org-group/verify", { dryRun: false });
    // Differences that each company is entitled to, such as stock minimum, status and category,
    // must not be reported as divergences.
    expect((await verify()).divergencias ?? []).toEqual([]);
    // Puts a product into filial directly, so that loja knows nothing of it and can use the same
    // code 3001.
    store.put(ProdutoSchema.typeName, "filial", {
      id: "own",
      data: { id: "own", nome: "Tijolo", codigoProduto: "3001" },
    });
    products("loja").create({ nome: "Brita", codigoProduto: "3001" }, "brita");
    // The code is already taken in filial, so the new product is not copied there.
    expect(products("filial").find("brita")).toBeUndefined();
    // The clash is reported twice, once for each of the two records that share the code.
    expect((await verify()).divergencias).toMatchObject([{ descricao: expect.stringContaining("outro registro") }, {}]);
    // One that both have follows all the same, but for the code.
    products("loja").update(id, { ...products("loja").get(id), codigoProduto: "3001", valorUnitario: 12 });
    // The price of 12 arrives, but the code stays 2001, since 3001 belongs to another product in
    // filial.
    expect(products("filial").get(id)).toMatchObject({ codigoProduto: "2001", valorUnitario: 12 });
  });

  it("bring a category with the company's own tax profile of that name", async () => {
    await save({ sync: [{ collection: "ORG_GROUP_COLLECTION_CATEGORIA" }] });
    const [ours, theirs] = ["loja", "filial"].map((orgId) =>
      dono.records(TributacaoSchema, orgId).create({ nome: "Imposto retido" }),
    );
    // Loja's profile id means nothing in filial; the name that goes with it is what allows the
    // matching.
    const profile = { tributacaoId: ours!.id, tributacaoNome: ours!.nome };
    const { id = "" } = dono.records(CategoriaSchema, "loja").create({ nome: "Tintas", ...profile });
    expect(dono.records(CategoriaSchema, "filial").get(id).tributacaoId).toBe(theirs!.id);
  });

  it("keep what the others still have when the group says so, and tell it", async () => {
    await save({ sync: [{ collection: "ORG_GROUP_COLLECTION_PESSOA", onDelete: "ORG_GROUP_DELETE_KEEP" }] });
    const { id = "" } = await add({ name: "Marina" });
    // The deletion goes through in loja only, and the warning tells the user where the record
    // lives on.
    expect((await call<DeleteResponseJson>("DELETE", `/pessoas/${id}`)).avisos).toEqual([
      "O registro continua em Empresa filial.",
    ]);
    // A change in filial must not bring the deleted record back in loja.
    people("filial").update(id, { ...people("filial").get(id), name: "Marina Reis" });
    expect(people("loja").find(id)).toBeUndefined();
    // The restored record has the others' changes.
    expect(people("loja").restore(id).name).toBe("Marina Reis");
  });
});

describe("the comparison", () => {
  const verify = (dryRun: boolean) => call<VerifyOrgGroupResponseJson>("POST", "/org-group/verify", { dryRun });

  it("copies the newest of what was there before, and leaves alone what stands for the same person", async () => {
    const cpfCnpj = "11144477735";
    const group = dono.records(GrupoPessoaSchema, "loja").create({ nome: "Pintores" }, "pintores");
    const former = { status: "PERSON_STATUS_INACTIVE", grupoId: group.id, grupoNome: group.nome } as const;
    // The explicit ids make records comparable across companies. All of this is created before the
    // group is saved, so nothing has been copied yet.
    people("loja").create({ name: "Só na loja", ...former }, "so-loja");
    people("loja").create({ name: "Nome antigo", fields: {} }, "comum");
    // The two Caios share a document number under different ids, so each stands in the way of the
    // other's copy.
    people("loja").create({ name: "Caio", cpfCnpj }, "caio-loja");
    people("filial").create({ name: "Caio Neto", cpfCnpj }, "caio-filial");
    // The pause gives filial's version of comum a later time, so that it is clearly the newest.
    await new Promise((resolve) => setTimeout(resolve, 5));
    people("filial").create({ name: "Nome novo" }, "comum");
    await save();

    const seen = await verify(true);
    // Five ids are checked: the group pintores, so-loja, comum and the two Caios. The dry run
    // corrects none of them, as the next line confirms.
    expect(seen).toMatchObject({ verificados: 5, corrigidas: 0 });
    expect(people("filial").find("so-loja")).toBeUndefined();

    const { corrigidas, divergencias } = await verify(false);
    // Two missing records and one outdated one are repaired; the two Caios are only reported,
    // since a person must decide which record stays.
    expect(corrigidas).toBe(3);
    expect(
      Object.fromEntries(divergencias!.map(({ id, descricao, corrigida }) => [id, [descricao, corrigida]])),
    ).toEqual({
      pintores: ["Falta em Empresa filial", true],
      "so-loja": ["Falta em Empresa filial", true],
      comum: ["Diferente em Empresa loja", true],
      "caio-loja": ["Já existe com outro registro em Empresa filial", false],
      "caio-filial": ["Já existe com outro registro em Empresa loja", false],
    });
    // The expected grupoId fits only if the group pintores reached filial before the person who
    // refers to it. The inactive status comes along because this is a first copy.
    expect(people("filial").get("so-loja")).toMatchObject(former);
    expect(people("loja").get("comum").name).toBe("Nome novo");
    // A second run finds nothing more to repair, and the two clashes are still listed.
    expect(await verify(false)).toMatchObject({ corrigidas: 0, divergencias: [{}, {}] });
  });
});
