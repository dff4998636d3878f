/*
 * Runs the onboarding routes against real stores in a temporary folder. Before each test a new
 * store, user and `context` are made, so no test sees the records of another. `call` finds the
 * route by verb and path and hands it the `context` of that moment, which is why a test can switch
 * companies by assigning the variable. The stores stay open until all tests are over, and go with
 * their folder.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, it } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { TagSchema } from "#schema/tag/tag_pb.js";
import { UserSchema } from "#schema/user/user_pb.js";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { Store } from "../../core/store.ts";
import "./onboarding.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-onboarding-"));
/**
 * Its length also names the folder of the next store: the first test gets "0", the second "1".
 */
const stores: Store[] = [];
/**
 * By now the static import of the rules has run its `rule` calls.
 */
const { findRoute } = await import("../../core/routes.ts");
let context: Context;

beforeEach(() => {
  const store = new Store(join(folder, String(stores.length)));
  stores.push(store);
  // The user is made through a context of his own, since the one for the tests needs him already.
  const user = new Context(store).users.create(
    { name: "Dora", settings: { disableAutoFind: true, metadata: { cor: "azul" } } },
    "dora",
  );
  context = new Context(store, { orgId: "loja", user });
});
// Closed first, as some systems refuse to delete files that are still open.
afterAll(() => {
  for (const store of stores) store.close();
  rmSync(folder, { recursive: true });
});

async function call(verb: string, path: string): Promise<JsonObject> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run({}, parameters, context)) as JsonObject;
}
const seed = (verb: string) => call(verb, "/onboarding/seed-data");

it("makes examples, and removes them without a trace", async () => {
  // A tag of the company itself, which must be the only one left after the removal.
  context.records(TagSchema).create({ name: "MINHA", type: "PERSON" });
  expect(await seed("GET")).toEqual({ active: false, records: 0 });
  const { records } = await seed("POST");
  expect(records).toBeGreaterThan(20);
  expect(await seed("GET")).toEqual({ active: true, records });
  await expect(seed("POST")).rejects.toThrow("já tem dados de exemplo");
  expect(await seed("DELETE")).toEqual({ removed: records, kept: 0 });
  expect(await seed("GET")).toEqual({ active: false, records: 0 });
  expect(context.records(TagSchema).list()).toMatchObject([{ name: "MINHA" }]);
  expect(context.records(PersonSchema).list()).toEqual([]);
});

it("gives numbers of examples back, unless the company has drawn one since", async () => {
  // Each call uses up a number, so the checks themselves move the counter on.
  const next = () => context.transaction(() => context.records(ContasSchema).nextNumber("numero"));
  await seed("POST");
  expect(context.records(ContasSchema).count()).toBeGreaterThan(0);
  await seed("DELETE");
  expect(next()).toBe(1);
  await seed("POST");
  // The call above has used 1, so the examples start at 2. If they took 2 to 4, this draws 5; the
  // removal must then not give 2 to 4 back, and the next number is 6.
  const drawn = next();
  expect(drawn).toBeGreaterThan(2);
  await seed("DELETE");
  expect(next()).toBe(drawn + 1);
});

it("makes examples for every company, though each gets others", async () => {
  const { store, user } = context;
  // All companies share one store and one user; only `orgId` differs.
  for (let place = 0; place < 25; place++) {
    context = new Context(store, { orgId: `loja-${place}`, user });
    expect(await seed("POST")).toMatchObject({ active: true });
  }
});

it("makes examples for a company that has sold already, and its till stays", async () => {
  const till = context.records(CaixaSchema).create({ nome: "VENDAS", tipo: "TIPO_CAIXA_DINHEIRO" });
  expect(await seed("POST")).toMatchObject({ active: true });
  expect(await seed("DELETE")).toMatchObject({ kept: 0 });
  // An array must match in length too, so no till of the examples may be left beside this one.
  expect(context.records(CaixaSchema).list()).toMatchObject([{ id: till.id }]);
});

it("leaves the company what it has changed or uses, with all that hangs on it", async () => {
  await seed("POST");
  const people = context.records(PersonSchema);
  // A customer with a seller: changing the customer must keep the seller as well, to whom
  // `vendedorId` points.
  const changed = people.list().find(({ cliente }) => cliente?.vendedorId)!;
  people.update(changed.id!, { ...changed, name: "Cliente de verdade" });
  // Neither the changed customer nor his seller, and without a seller himself, so that only the
  // reference made below can be what keeps him.
  const used = people
    .list()
    .find(({ id, cliente }) => ![changed.id, changed.cliente!.vendedorId].includes(id) && !cliente?.vendedorId)!;
  people.create({ name: "Responsável", dependents: [{ id: "1", personId: used.id }] });

  expect(await seed("DELETE")).toMatchObject({ kept: expect.any(Number) });
  const left = people.list().map(({ id }) => id);
  expect(left).toEqual(expect.arrayContaining([changed.id, changed.cliente!.vendedorId, used.id]));
  // They are no examples any more.
  expect(await seed("GET")).toMatchObject({ active: false });
  // What was kept has stopped counting as an example, so a second removal finds nothing.
  expect(await seed("DELETE")).toEqual({ removed: 0, kept: 0 });
});

it("keeps a payment method that was used, but not the discount of the example", async () => {
  await seed("POST");
  const methods = context.records(PaymentMethodSchema);
  const pix = methods.first({ match: { nome: "Pix" } })!;
  expect(pix.descontoPercentual).toBe(5);
  context.records(PedidoSchema).create({ pagamentos: [{ id: "1", formaPagamentoId: pix.id }] });
  await seed("DELETE");
  // A discount of zero may be absent from the record, hence the fallback.
  expect(methods.get(pix.id!).descontoPercentual ?? 0).toBe(0);
  // What a shop needs on its first day is there again.
  expect(methods.list().map(({ nome }) => nome)).toEqual(expect.arrayContaining(["Dinheiro", "Fiado"]));
});

it("remembers that the user has been through the first steps, beside his other settings", async () => {
  await call("POST", "/onboarding/complete");
  expect(context.records(UserSchema, "").get("dora").settings).toMatchObject({
    disableAutoFind: true,
    metadata: { cor: "azul", onboardingCompleted: expect.stringMatching(/^20\d\d-/) },
  });
});
