/*
 * Exercises the customer portal through its routes: what a signed-in customer may read and change,
 * and how access to the portal is given, moved, blocked and ended. One store with two companies is
 * built before the first test, and two customers of the first company get the same kinds of
 * records, so that one can be tried against the ids of the other. The customer's context is made
 * anew by a login before each test, but the store is shared by them all. Tests that change her
 * password, her e-mail or the portal settings therefore put them back before they end, or the next
 * login would be refused.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { PortalService, type ListReceiptsResponseJson } from "#schema/portal/portal_pb.js";
import { RdoSchema } from "#schema/rdo/rdo_pb.js";
import { CaseSchema } from "#schema/supportcenter/case/case_pb.js";
import { VeiculoSchema } from "#schema/veiculo/veiculo_pb.js";
import type { PortalUserJson } from "#schema/portal/users_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { forgetPace } from "../../core/access/attempts.ts";
import { memberOf } from "../../core/access/companies.ts";
import { readCustomerSession } from "../../core/access/customers.ts";
import { makeToken } from "../../core/access/proofs.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { routeOf } from "../../core/schema.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { createOrder } from "../orders/shared/orders.ts";
import { visitorFor } from "../supportcenter/contacts.ts";
import { sellLetter } from "../titles/shared/soldLetters.ts";
import { bookPayment, makeTitles } from "../titles/shared/titles.ts";
import { accounts, createAccount, credentialOf, setPassword } from "./accounts.ts";

/**
 * These three are filled in `beforeAll`, so only hooks and test bodies may read them. At module
 * level or directly in a `describe` they are still undefined.
 */
let world: TestCompanies;
let staff: Context;
let visitor: Context;
/**
 * Looks up `world.call` at each use, because `world` doesn't exist yet when this line runs.
 */
const call: TestCompanies["call"] = (...given) => world.call(...given);

/**
 * The keys serve as more than labels: the setup builds codes, title origins, visitor ids and
 * vehicle plates from them, so two customers must not share one. The numbers are kept as bare
 * digits, while a login may write them with dots and a dash.
 */
const people = {
  rita: { name: "Rita Alves", cpfCnpj: "52998224725", email: "rita@x.example" },
  davi: { name: "Davi Reis", cpfCnpj: "11144477735", email: "davi@x.example" },
};
type Name = keyof typeof people;
/**
 * Starts empty behind a cast and is filled per customer in `beforeAll`. Its values are all ids,
 * and the stranger test takes `Object.values` of one entry, so an id added here is tried there on
 * each path too.
 */
const ids = {} as Record<
  Name,
  {
    person: string;
    account: string;
    order: string;
    os: string;
    contract: string;
    authorization: string;
    title: string;
    card: string;
    report: string;
    vehicle: string;
    conversation: string;
  }
>;
/**
 * Shared by both seeded customers and the default of `login`. Whoever sets another one for the
 * first customer has to set this one again, as the hook before each test signs in with it.
 */
const password = "segredo-1";

beforeAll(async () => {
  world = await makeWholeCompanies([
    { id: "loja", name: "Loja", identification: "loja" },
    { id: "outra", name: "Outra", identification: "outra" },
  ]);
  staff = world.as("loja.admin");
  visitor = new Context(world.store, { ip: "10.0.0.1" });
  // Both companies have an open portal, so a refusal that concerns the second one can't be put
  // down to its portal being closed.
  for (const org of ["loja", "outra"]) {
    const context = new Context(world.store, { orgId: org });
    context
      .records(ConfigSchema)
      .create({ ...newConfig(), nome: org, portalSettings: { enabled: true, allowSelfRegistration: true } }, org);
  }
  // Carries a company but no user, so the records are seeded without a member of the staff behind
  // them.
  const system = new Context(world.store, { orgId: "loja" });
  // `Object.entries` widens the keys to plain strings; the cast brings `Name` back so that
  // `ids[name]` can be typed. The e-mail is split off because a person holds it in a contact, not
  // in a field of its own.
  for (const [name, { email, ...person }] of Object.entries(people) as [Name, (typeof people)[Name]][]) {
    const { id = "" } = system.records(PersonSchema).create({
      ...person,
      status: "PERSON_STATUS_ACTIVE",
      contacts: [{ id: "1", email }],
      address: [{ id: "1", address: "Rua A", city: "Ouro Preto" }],
    });
    // Created as active, so that the customer can sign in without an invitation first. No e-mail
    // is passed: the one that the login later accepts is the one in the person's contact.
    const account = createAccount(system, system.records(PersonSchema).get(id), { status: "active" });
    // The account has no password until this call, which takes the prepared credential rather than
    // the plain text.
    setPassword(system, account.id!, await credentialOf(password));
    // One service at 121.5 makes an order of 121.5. `custo` and `comissaoValor` are filled on
    // purpose: they are the company's own figures, and the first test checks that neither comes
    // out in the portal.
    const order = (tipo: string): PedidoJson =>
      createOrder(system, {
        tipo,
        pessoa: { id, nome: person.name },
        servicos: [{ id: "1", servicoNome: "Revisão", valorUnitario: 121.5, quantidade: 1, custo: 33 }],
        comissaoValor: 5,
      } as PedidoJson);
    // Left unpaid and due 300 days ago, so it counts as overdue with its 80. The customer's name
    // in `origemId` gives each of the two titles an origin of its own.
    const [title] = makeTitles(system, { tipo: "rec", origem: "PEDIDO", origemId: `x-${name}` }, [
      {
        key: "1",
        descricao: "Parcela",
        valor: 80,
        vencimento: new Date(Date.now() - 300 * 86_400_000).toISOString(),
        pessoaId: id,
        pessoaNome: person.name,
      },
    ]);
    // Made ahead of the other orders because the report below has to point to it.
    const os = order("os").id!;
    const report = system.records(RdoSchema).create({
      pedidoId: os,
      codigo: `1-${name}`,
      dataExecucao: "2026-01-05T15:00:00.000Z",
      status: "RDO_STATUS_RASCUNHO",
    }).id!;
    const vehicle = system
      .records(VeiculoSchema)
      .create({ placa: name.toUpperCase(), pessoaId: id, pessoaNome: person.name }).id!;
    const conversation = system
      .records(CaseSchema)
      .create({ personId: id, status: "CASE_STATUS_WAITING", visitorId: `v-${name}`, visitorName: person.name }).id!;
    // The remaining orders are created while this object is built. With the service order that
    // makes five per customer, each of another `tipo`, which lets a test see that a list shows its
    // own kind only.
    ids[name] = {
      report,
      vehicle,
      conversation,
      card: order("TIPO_CONTRACTSALES").id!,
      person: id,
      account: account.id!,
      order: order("ped").id!,
      os,
      contract: order("TIPO_CONTRACT").id!,
      authorization: order("TIPO_AUTHORIZATION").id!,
      title: title!.id!,
    };
  }
});
afterAll(() => world.close());

/**
 * Signs in at the first company, by e-mail if the text has an "@" and by CPF or CNPJ otherwise.
 * `more` is spread last and carries such extras as a device id or a captcha token. A refusal
 * rejects the promise, so tests that expect one wrap the call in `outcome`.
 */
const login = (login: string, secret = password, more: object = {}) =>
  call<{ token: string; user: JsonObject }>(visitor, "POST", "/portal/login", {
    org_id: "loja",
    ...(login.includes("@") ? { email: login } : { cpf_cnpj: login }),
    password: secret,
    ...more,
  });
/**
 * Turns a session token into the context that calls are made with. A session that has ended makes
 * it throw at once rather than reject, which is why tests pass `() => enter(token)` to `expect`.
 */
const enter = (token: string) => new Context(world.store, readCustomerSession(world.store, token));
let rita: Context;
// Each test needs a session of its own, since a block or a new password in an earlier one ends
// those that were open. If a test leaves the password, the e-mail or the settings changed, it is
// this login that fails in the next.
beforeEach(async () => {
  rita = enter((await login("rita@x.example")).token);
});

describe("a customer", () => {
  it("signs in by e-mail or CPF, and sees what is hers without what is the company's own business", async () => {
    // The CPF was stored as digits only, so this also shows that punctuation doesn't matter.
    expect((await login("529.982.247-25")).user).toMatchObject({ name: "Rita Alves", orgId: "loja" });
    const { orders } = await call<{ orders: JsonObject[] }>(rita, "POST", "/portal/orders/list", {});
    // Matching an array also fixes its length: of her five orders only the one with `tipo` "ped"
    // may be here. Nothing has been paid, so `divida` equals the total.
    expect(orders).toMatchObject([
      { id: ids.rita.order, valorTotal: 121.5, divida: 121.5, items: [{ descricao: "Revisão", valorTotal: 121.5 }] },
    ]);
    // Searching the serialised answer catches these names at any depth, in the items as well as in
    // the order itself.
    expect(JSON.stringify(orders)).not.toMatch(/custo|comissao|userId/);
    const { receivables, totalVencido } = await call<{ receivables: JsonObject[]; totalVencido: number }>(
      rita,
      "POST",
      "/portal/receivables/list",
    );
    expect([receivables.map(({ id, vencida }) => [id, vencida]), totalVencido]).toEqual([[[ids.rita.title, true]], 80]);
    expect(await call(rita, "GET", "/portal/dashboard")).toMatchObject({
      totalPedidos: 1,
      totalOsAbertas: 1,
      totalFinanceiroVencido: 80,
    });
  });

  it("has paid once what she has bought a credit letter for, and paid a debt with", async () => {
    const system = new Context(world.store, { orgId: "loja" });
    const pessoa = { id: ids.rita.person, nome: "Rita" };
    // The numbers: she buys a letter for 60 by PIX, then settles a debt of 90 with that letter and
    // 30 more by PIX. What has really come from her is 60 + 30 = 90.
    const letter = sellLetter(system, { valor: 60, pessoa }, { tipoPagamento: "PIX" });
    const debt = { key: "course", descricao: "Curso", valor: 90, pessoaId: pessoa.id, vencimento: startOf(today()) };
    const [title] = makeTitles(system, { tipo: "rec", origem: "ENTRADA", origemId: "course" }, [debt]);
    bookPayment(system, title!.id!, { cartaCreditoId: letter.id, valor: 60 });
    bookPayment(system, title!.id!, { tipoPagamento: "PIX", valor: 30 });
    const { receipts, totalRecebido } = await call<ListReceiptsResponseJson>(rita, "POST", "/portal/receipts/list");
    // The list shows both receipts, 60 for the letter and 90 for the course, but the total is 90
    // and not their sum of 150. The letter's 60 would otherwise count once when it is bought and
    // again when it is spent.
    expect([receipts!.map(({ valorRecebido }) => valorRecebido).toSorted(), totalRecebido]).toEqual([[60, 90], 90]);
  });

  it("gets her documents in pages, newest first, and what is pending apart", async () => {
    const system = new Context(world.store, { orgId: "loja" });
    const pessoa = { id: ids.rita.person, nome: "Rita" };
    const servicos = [{ id: "1", servicoNome: "Entrega", quantidade: 1, valorUnitario: 10 }];
    // Two orders with a service each, which makes three in the list together with the seeded one.
    const made = [1, 2].map(() => createOrder(system, { tipo: "ped", pessoa, servicos }).id!);
    // One that was begun and left is none yet.
    createOrder(system, { tipo: "ped", pessoa });
    // Cancelling one takes it out of what is pending but not out of the whole list: three orders
    // in all, two with the status "PENDENTE".
    system
      .records(PedidoSchema)
      .update(made[1]!, { ...system.records(PedidoSchema).get(made[1]!), situacao: "CANCELADO" });
    const list = async (query: object) => {
      const { orders, hasMore } = await call<{ orders: JsonObject[]; hasMore: boolean }>(
        rita,
        "POST",
        "/portal/orders/list",
        query,
      );
      // `hasMore` may be absent from the answer, and `Boolean` makes that a plain false.
      return [orders.length, Boolean(hasMore)];
    };
    // Three orders in pages of two give 2 with more to come, then 1 with nothing after it.
    expect([
      await list({}),
      await list({ page: 1, pageSize: 2 }),
      await list({ page: 2, pageSize: 2 }),
      await list({ status: "PENDENTE" }),
    ]).toEqual([
      [3, false],
      [2, true],
      [1, false],
      [2, false],
    ]);
    // Hidden so that these orders don't turn up in what later tests read of the same customer.
    for (const id of made) system.records(PedidoSchema).hide(id);
  });

  it("reads of each month of a contract when it is due, and what was due first stands on top", async () => {
    const system = new Context(world.store, { orgId: "loja" });
    const pix = {
      nome: "Pix",
      tipoPagamento: "PIX",
      integration: { gateway: "PIX" as const, gatewayPix: { chavePix: "11444777000161" } },
    };
    const method = system.records(PaymentMethodSchema).create({ ...pix, disponivelCheckout: true });
    // The contract that began 30 days ago is created first and the one that begins today second,
    // so `made` already stands in the order expected of the dashboard.
    const made = [30, 0].map((daysAgo) => {
      const startDate = startOf(addDays(today(), -daysAgo));
      return createOrder(system, {
        tipo: "TIPO_CONTRACT",
        pessoa: { id: ids.rita.person, nome: "Rita" },
        servicos: [{ id: "1", servicoNome: "Manutenção", quantidade: 1, valorUnitario: 300 }],
        contract: { type: "CONTRACT_TYPE_PRE_PAID", recurrenceType: "YEARLY", recurrenceIncrement: 1, startDate },
      }).id!;
    });
    const { aPagar } = await call<{ aPagar: JsonObject[] }>(rita, "GET", "/portal/dashboard");
    // The dashboard may list other debts of hers as well, so only these two are compared. Both are
    // prepaid and thus due on the day they start: place 0 gives 30 days ago, place 1 gives today.
    expect(aPagar.filter(({ id }) => made.includes(String(id)))).toMatchObject(
      made.map((id, place) => ({ id, vencimento: startOf(addDays(today(), place ? 0 : -30)) })),
    );
    // The contracts and the payment method are hidden again, as the following tests share the
    // store.
    for (const id of made) system.records(PedidoSchema).hide(id);
    system.records(PaymentMethodSchema).hide(method.id!);
  });

  it("finds nothing under a stranger's ids, on any path", async () => {
    const wanted = Object.values(ids.davi);
    // Looks up each of the other customer's ids in six kinds of records and keeps the result as
    // text. The same text is built after all the calls, and any difference means that one of them
    // wrote to a stranger's record.
    const before = JSON.stringify(
      wanted.map((id) =>
        [PedidoSchema, ContasSchema, PersonSchema, RdoSchema, VeiculoSchema, CaseSchema].map((desc) =>
          staff.records(desc).find(id),
        ),
      ),
    );
    // The paths come from the service's own description, so a method added to it is tried here
    // without a change to this test. Public ones are left out because they need no session.
    const paths = PortalService.methods
      .map((method) => ({ ...routeOf(method), fields: method.input.fields }))
      .filter((route) => !route.public);
    // Each path that isn't public has to be marked as one of the portal. Comparing with an empty
    // list makes a failure show the paths that lack the mark.
    expect(paths.filter(({ portal }) => !portal)).toEqual([]);
    for (const { verb, path, fields } of paths) {
      // Signing out is skipped, since the calls that follow are made as the same signed-in
      // customer.
      if (path.endsWith("/logout")) continue;
      for (const id of wanted) {
        // Puts the foreign id into each input field whose name is `id` or `ids`, or ends in `_id`
        // or `_ids`. A list field gets it wrapped: `order_ids` would become `orderIds: [id]`. A
        // name such as `paid` doesn't match, because an underscore or the start of the name has to
        // come first.
        const named = Object.fromEntries(
          fields
            .filter(({ name }) => /(^|_)ids?$/.test(name))
            .map(({ localName, fieldKind }) => [localName, fieldKind === "list" ? [id] : id]),
        );
        // Besides the ids, the body claims another owner and another company, which the server
        // must not believe. The texts and the time are there so that fewer calls stop at a missing
        // field. The name is her own, so a profile that gets saved on the way keeps it.
        const body = {
          personId: id,
          pessoaId: id,
          customerId: id,
          orgId: "outra",
          org_id: "outra",
          name: "Rita Alves",
          text: "Olá",
          descricao: "Olá",
          startTime: "2027-01-05T15:00:00Z",
          ...named,
        };
        // Success and refusal both end as a string, the answer as JSON or the error's code, so one
        // set of checks covers the two.
        const answer = await call(rita, verb, path.replace("{id}", id), body).then(
          JSON.stringify,
          (refusal: { code: string }) => refusal.code,
        );
        // Only a path with `{id}` has to answer NOT_FOUND. For the others this compares the
        // constant with itself, and the check below is what counts: they may well succeed, but
        // with nothing of the stranger's in the answer.
        expect(path.includes("{id}") ? answer : "NOT_FOUND", `${verb} ${path}`).toBe("NOT_FOUND");
        for (const foreign of [...wanted, "Davi", "davi@"]) expect(answer, `${verb} ${path}`).not.toContain(foreign);
      }
    }
    expect(
      JSON.stringify(
        wanted.map((id) =>
          [PedidoSchema, ContasSchema, PersonSchema, RdoSchema, VeiculoSchema, CaseSchema].map((desc) =>
            staff.records(desc).find(id),
          ),
        ),
      ),
    ).toBe(before);
  });

  it("has nothing of the staff's, and the staff nothing of hers", async () => {
    // Each side meets the other's routes as if it weren't signed in at all, and gets
    // SESSION_EXPIRED rather than a message about missing rights.
    expect(await outcome(call(rita, "POST", "/pedidos/list", {}))).toContain("SESSION_EXPIRED");
    expect(await outcome(call(rita, "POST", "/portal-users/list", {}))).toContain("SESSION_EXPIRED");
    expect(await outcome(call(staff, "POST", "/portal/orders/list", {}))).toContain("SESSION_EXPIRED");
  });

  it("is refused what the company hides, and everything once the portal is closed", async () => {
    const config = staff.records(ConfigSchema);
    // Replaces the portal settings as a whole, so a flag that isn't passed is gone. That is how
    // the later calls drop `hideOrders` without naming it.
    const set = (portalSettings: object) => config.update("loja", { ...config.get("loja"), portalSettings });
    set({ enabled: true, hideOrders: true, hideServiceOrdersHistory: true });
    // Hiding the orders also closes the page of a single one, even though this order is her own.
    expect(await outcome(call(rita, "GET", `/portal/orders/${ids.rita.order}`))).toContain("AREA_CLOSED");
    expect(await call(rita, "GET", "/portal/sections")).toMatchObject({ orders: false, serviceOrders: true });
    // Hiding the history of service orders is milder than hiding the section: `serviceOrders`
    // stays true, but the second page comes back empty.
    expect(await call(rita, "POST", "/portal/service-orders/list", { page: 2 })).toMatchObject({ orders: [] });
    set({ enabled: false });
    // Closing the portal stops a session that is already open as well as a new login.
    expect(await outcome(call(rita, "GET", "/portal/dashboard"))).toContain("PORTAL_CLOSED");
    expect(await outcome(login("rita@x.example"))).toContain("PORTAL_CLOSED");
    // Opened again here, as otherwise the login before the next test would be refused. Later tests
    // also need the self-registration.
    set({ enabled: true, allowSelfRegistration: true });
  });

  it("changes her data, and her former address hears of a new e-mail", async () => {
    // The name is sent with spaces around it and the state in small letters; they come back
    // trimmed and in capitals. The e-mail isn't sent and so stays as it was.
    const profile = await call(rita, "PUT", "/portal/profile", {
      name: " Rita A. Alves ",
      phone: "31988887777",
      address: { logradouro: "Rua B", cidade: "Mariana", uf: "mg" },
    });
    expect(profile).toMatchObject({
      user: { name: "Rita A. Alves", email: "rita@x.example" },
      address: { logradouro: "Rua B", uf: "MG" },
    });
    // A state may be written out, and "Paraná" is stored as "PR". "MI" is no Brazilian state, so
    // the change is refused rather than saved as typed.
    const moved = (cidade: string, uf: string) =>
      call(rita, "PUT", "/portal/profile", { name: "Rita Alves", address: { logradouro: "Rua B", cidade, uf } });
    expect(await moved("Curitiba", "Paraná")).toMatchObject({ address: { cidade: "Curitiba", uf: "PR" } });
    expect(await outcome(moved("Contagem", "MI"))).toContain("INVALID_ARGUMENT");
    await call(rita, "PUT", "/portal/profile", { name: "Rita Alves", email: "nova@x.example" });
    // The portal's `logradouro` is kept in the field `address` of the person's first address,
    // where the staff's side reads it.
    expect(staff.records(PersonSchema).get(ids.rita.person).address![0]).toMatchObject({ address: "Rua B" });
    expect(JSON.stringify(world.store.live("gateway.Mail", ""))).toContain("rita@x.example");
    // An e-mail that is another customer's login is refused.
    expect(
      await outcome(call(rita, "PUT", "/portal/profile", { name: "Rita Alves", email: "davi@x.example" })),
    ).toContain("INVALID_ARGUMENT");
    // Goes back to the seeded address, which the login before each test uses.
    await call(rita, "PUT", "/portal/profile", { name: "Rita Alves", email: "rita@x.example" });
  });

  it("changes her own address among those of her company, and not the owner's", async () => {
    const system = new Context(world.store, { orgId: "loja" });
    const person = system.records(PersonSchema).create({
      name: "Padaria",
      contacts: [
        { id: "1", email: "dona@x.example", phone: "31900000001" },
        { id: "2", email: "contas@x.example", phone: "31900000002" },
      ],
    });
    // The account is tied to the second of the person's two addresses. The profile must therefore
    // read and write that contact and leave the first alone.
    const { id = "" } = createAccount(system, person, { status: "active", email: "contas@x.example" });
    setPassword(system, id, await credentialOf(password));
    const finance = enter((await login("contas@x.example")).token);
    const { user } = await call<{ user: JsonObject }>(finance, "GET", "/portal/profile");
    // Name and phone are sent back as they were read, so the e-mail is the only change, and it
    // must land in the second contact.
    await call(finance, "PUT", "/portal/profile", { name: "Padaria", phone: user.phone, email: "novo@x.example" });
    expect(system.records(PersonSchema).get(person.id!).contacts).toMatchObject([
      { email: "dona@x.example", phone: "31900000001" },
      { email: "novo@x.example", phone: "31900000002" },
    ]);
    // The staff give the access to somebody who stands nowhere in the register.
    const padaria = system.records(PersonSchema).get(person.id!);
    system.records(PersonSchema).update(person.id!, { ...padaria, cpfCnpj: "11222333000181" });
    await call(staff, "PUT", "/portal-users", { id, portalUser: { email: "outra@x.example" } });
    // The context is put together by hand from the stored account, which spares a login with the
    // new address. `status` comes last in the object so that it is active here whatever the
    // account holds.
    const customer = { ...accounts(system).get(id), status: "active" };
    const other = new Context(world.store, { orgId: "loja", customer });
    await call(other, "PUT", "/portal/profile", { name: "Padaria", phone: "31900000003" });
    // The access now has an address that is in none of the contacts. The phone goes into a third
    // contact with that address instead of overwriting one that belongs to somebody else.
    expect(system.records(PersonSchema).get(person.id!).contacts).toMatchObject([
      { email: "dona@x.example", phone: "31900000001" },
      { email: "novo@x.example", phone: "31900000002" },
      { email: "outra@x.example", phone: "31900000003" },
    ]);
  });

  it("can't write to strangers by changing her address again and again, nor be called like others unseen", async () => {
    const save = (more: object) => outcome(call(rita, "PUT", "/portal/profile", { name: "Rita Alves", ...more }));
    // The key under which the changes of this account are counted. It has to be the same text that
    // the profile route uses, or `forgetPace` clears nothing. Clearing it first keeps the changes
    // of earlier tests out of the count.
    const pace = `portal profile ${ids.rita.account}`;
    forgetPace(pace);
    await save({ name: "Davi Reis" });
    const titles = inboxOf(staff, "loja.admin").map(({ title }) => title);
    // The staff's inbox names both the old and the new name, so taking another customer's name
    // doesn't pass unnoticed.
    expect(titles).toContain("Rita Alves agora se chama Davi Reis");
    const answers = [];
    // Odd counts give `rita1@`, even ones `rita@`, since `0 || ""` is empty. The saves thus switch
    // between two addresses, one after the other, until the limit for the day refuses the last.
    for (const count of Array(12).keys()) answers.push(await save({ email: `rita${count % 2 || ""}@x.example` }));
    expect(answers.at(-1)).toContain("mudaram muitas vezes hoje");
    forgetPace(pace);
    // `save` sends her own name by default, so this call restores both the name and the e-mail.
    // The count is cleared before it, to let it through, and after it, to leave later tests the
    // full allowance.
    expect(await save({ email: people.rita.email })).toBe("done");
    forgetPace(pace);
  });

  it("is not taken for whoever writes from a telephone that she typed", async () => {
    // Gives the person that a WhatsApp number is taken to belong to, or undefined if it is
    // nobody's.
    const writer = (address: string) => visitorFor(staff, { channel: "CHANNEL_WHATSAPP", address }).personId;
    await call(rita, "PUT", "/portal/profile", { name: "Rita Alves", phone: "(31) 98888-1111" });
    // The same number with the country code in front. She typed it herself, which doesn't prove
    // that it is hers, so whoever writes from it isn't linked to her.
    expect(writer("5531988881111")).toBeUndefined();
    const records = staff.records(PersonSchema);
    const { contacts = [], ...person } = records.get(ids.rita.person);
    const entered = { id: "loja", name: "Rita", phone: "31988882222" };
    // Goes through the staff's route and not straight to the records, because what counts is that
    // the staff has typed this number.
    await call(staff, "PUT", "/pessoas", { person: { ...person, contacts: [...contacts, entered] } });
    // Her own entry keeps the mark that its number was only claimed, also after the staff has
    // saved the person.
    expect(records.get(ids.rita.person).contacts).toMatchObject([{ phoneClaimed: true }, { id: "loja" }]);
    // Nor is she taken for whoever holds a number that the staff has typed just now.
    expect(writer("5531988882222")).toBeUndefined();
  });
});

describe("access", () => {
  // Takes the last mail to exactly this address and returns the final segment of its link, which
  // is the token. The result is an empty string if there is no such mail or it has no link, and
  // one test relies on that to show that nothing was sent.
  const tokenIn = (part: string) => {
    const mails = world.store.live("gateway.Mail", "") as { to: string; action?: { path: string } }[];
    return (
      mails
        .filter(({ to }) => to === part)
        .at(-1)
        ?.action?.path.split("/")
        .at(-1) ?? ""
    );
  };

  it("ends with a block and with a new password, and comes back as it was", async () => {
    const path = `/portal-users/${ids.rita.account}`;
    const { token } = await login("rita@x.example");
    await call(staff, "POST", `${path}/block`, { blocked: true });
    // The block ends the open session at once, not just the next login.
    expect(() => readCustomerSession(world.store, token)).toThrow("Invalid Token");
    expect(await outcome(login("rita@x.example"))).toContain("bloqueado");
    // With the right password she is told of the block, with a wrong one only that the login
    // failed. So the block is shown to nobody who doesn't know the password.
    expect(await outcome(login("rita@x.example", "errada-123"))).toContain("INVALID_CREDENTIALS");
    expect(
      (await call<{ portalUser: PortalUserJson }>(staff, "POST", `${path}/block`, { blocked: false })).portalUser
        .status,
    ).toBe("active");
    // A password made by the staff replaces the old one at once, but it doesn't open the portal by
    // itself: the login asks for a new one first.
    const { password: generated } = await call<{ password: string }>(staff, "POST", `${path}/password`);
    expect(await outcome(login("rita@x.example"))).toContain("INVALID_CREDENTIALS");
    expect(await outcome(login("rita@x.example", generated))).toContain("PASSWORD_CHANGE_REQUIRED");
    // Sets the shared password again, for the login before the next test.
    setPassword(new Context(world.store, { orgId: "loja" }), ids.rita.account, await credentialOf(password));
  });

  it("to a firm's purchases ends for who has left, and whoever reads its new mailbox is invited", async () => {
    const [old, next, cpfCnpj] = ["nina@bar.example", "zeca@bar.example", "19131243000197"];
    const person = staff.records(PersonSchema).create({ name: "Bar do Zeca", cpfCnpj, contacts: [{ email: old }] });
    setPassword(staff, createAccount(staff, person, { status: "active" }).id!, await credentialOf(password));
    const { token } = await login(old);
    // Written straight to the records, so what follows hangs on the change of the register itself
    // and not on a route of the staff. The former address disappears from the contacts, and the
    // access moves with them.
    staff.records(PersonSchema).update(person.id!, { ...person, contacts: [{ email: next }] });
    expect(() => enter(token)).toThrow("Invalid Token");
    // The CNPJ is still the same and the password was right until now. It is refused because
    // whoever knew it may have left the firm.
    expect(await outcome(login(cpfCnpj))).toContain("INVALID_CREDENTIALS");
    // The link reached the new mailbox without anybody asking for it. The password chosen there
    // opens the login by CNPJ again.
    await call(visitor, "POST", "/portal/public/password", { token: tokenIn(next), password: "segredo-3" });
    expect(await outcome(login(cpfCnpj, "segredo-3"))).toBe("done");
  });

  it("ends with the deletion of its customer, and comes back with him", async () => {
    // `people` here means the person records and hides the seeded customers of the same name
    // further up.
    const [email, people] = ["iara@x.example", staff.records(PersonSchema)];
    const person = people.create({ name: "Iara", contacts: [{ email }] });
    setPassword(staff, createAccount(staff, person, { status: "active" }).id!, await credentialOf(password));
    const { token } = await login(email);
    await call(staff, "DELETE", `/pessoas/${person.id}`);
    expect(() => enter(token)).toThrow("Invalid Token");
    // The same answer as for a wrong password, so it doesn't tell that the customer was deleted.
    expect(await outcome(login(email))).toContain("INVALID_CREDENTIALS");
    people.restore(person.id!);
    // The old password works again, so the account and its credential outlasted the deletion.
    expect(await outcome(login(email))).toBe("done");
  });

  it("goes on where its customer changes the password, also if no answer reaches her, and ends elsewhere", async () => {
    const { token: elsewhere } = await login("rita@x.example");
    const { token } = await login("rita@x.example");
    const body = { currentPassword: password, newPassword: "segredo-2" };
    // The answer is ignored on purpose. The session that made the change has to go on under the
    // token it already has, as the customer may never receive another.
    await call(enter(token), "POST", "/portal/profile/password", body);
    expect(enter(token).customer.id).toBe(ids.rita.account);
    // A session opened on another device with the old password ends.
    expect(() => enter(elsewhere)).toThrow("Invalid Token");
    setPassword(new Context(world.store, { orgId: "loja" }), ids.rita.account, await credentialOf(password));
  });

  it("of two companies with one mailbox are told apart by the password, else by their CNPJ", async () => {
    const context = new Context(world.store, { orgId: "loja" });
    const account = async (name: string, cpfCnpj: string, password: string) => {
      const person = context.records(PersonSchema).create({
        name,
        cpfCnpj,
        status: "PERSON_STATUS_ACTIVE",
        contacts: [{ id: "1", email: "dono@x.example" }],
      });
      const { id = "" } = createAccount(context, person, { status: "active" });
      setPassword(context, id, await credentialOf(password));
      return id;
    };
    await account("Padaria ME", "11222333000181", "pao-quente-1");
    const second = await account("Bar ME", "11444777000161", "chopp-gelado");
    // Hides the outer `enter`: this one signs in and gives the customer's name, or the error's
    // message if refused, so that both can be compared in one list.
    const enter = async (login: object) => {
      const answer = call<{ user: { name: string } }>(visitor, "POST", "/portal/login", { org_id: "loja", ...login });
      return answer.then(({ user }) => user.name).catch((failure: Error) => failure.message);
    };
    const email = "dono@x.example";
    expect([
      await enter({ email, password: "pao-quente-1" }),
      await enter({ email, password: "chopp-gelado" }),
      await enter({ email, password: "outra-senha" }),
    ]).toEqual(["Padaria ME", "Bar ME", expect.stringContaining("incorretos")]);
    // Now both accounts have the same e-mail and the same password, and nothing tells them apart.
    // The login then names the two firms and asks for the CPF or CNPJ, and with that number it
    // finds the right one.
    setPassword(context, second, await credentialOf("pao-quente-1"));
    expect(await enter({ email, password: "pao-quente-1" })).toContain("Bar ME e Padaria ME. Entre com o CPF ou CNPJ");
    expect(await enter({ cpfCnpj: "11444777000161", password: "pao-quente-1" })).toBe("Bar ME");
  });

  it("by invitation serves once, and whom it was meant for", async () => {
    const { id = "" } = staff.records(PersonSchema).create({
      name: "Caio Lima",
      cpfCnpj: "39053344705",
      status: "PERSON_STATUS_ACTIVE",
      contacts: [{ id: "1", email: "caixo@x.example" }],
    });
    // One entry that fails doesn't stop the batch: she already has an account and is listed under
    // `failures`, while the new customer is created and invited.
    expect(
      await call(staff, "POST", "/portal-users/batch", { personIds: [id, ids.rita.person], sendInvites: true }),
    ).toMatchObject({ created: 1, invitesSent: 1, failures: [{ personId: ids.rita.person }] });
    // Read before the address is corrected, because this is the link that reached the wrong
    // mailbox.
    const strangers = tokenIn("caixo@x.example");
    const person = staff.records(PersonSchema).get(id);
    staff.records(PersonSchema).update(id, { ...person, contacts: [{ id: "1", email: "caio@x.example" }] });
    // Correcting the address makes the first link worthless, and a new one goes to the corrected
    // mailbox.
    expect(await outcome(call(visitor, "POST", "/portal/public/password", { token: strangers, password }))).toContain(
      "NOT_FOUND",
    );
    const token = tokenIn("caio@x.example");
    // "curta" has five characters where eight are needed. The refusal doesn't use up the link,
    // since the next call succeeds with the same token.
    expect(await outcome(call(visitor, "POST", "/portal/public/password", { token, password: "curta" }))).toContain(
      "pelo menos 8",
    );
    expect(await call(visitor, "POST", "/portal/public/password", { token, password })).toMatchObject({
      user: { name: "Caio Lima" },
    });
    // The link has served, so it is unknown from now on, whatever password comes with it.
    expect(
      await outcome(call(visitor, "POST", "/portal/public/password", { token, password: "outra-senha" })),
    ).toContain("NOT_FOUND");
  });

  // Each row holds the end of the test's name, whether the editor may change the access, and the
  // status of the account.
  it.each([
    ["goes on under a corrected address, and the former mailbox gets no new password", true, "active"],
    ["stays where it is when somebody corrects the address who may not change it, and says so", false, "active"],
    ["does the same while it waits for its first password", false, "invited"],
  ])("of a customer %s", async (_what, mayMove, status) => {
    const keeper = staff.user;
    // A copy of the keeper with another id and another group in the company; the group is what
    // decides that he may not change an access.
    const clerk = { ...keeper, id: "loja.clerk", orgs: { loja: { ...keeper.orgs!.loja, groupId: "clerks" } } };
    // Two rows need the clerk and the store is shared, so he is created only once.
    if (!mayMove && !world.system.users.find(clerk.id)) world.system.users.create(clerk, clerk.id);
    // Row values in the addresses keep the mailboxes apart, so that mails from one row aren't
    // counted in another.
    const [old, next] = [`velho${mayMove}${status}@x.example`, `novo${mayMove}${status}@x.example`];
    const person = staff
      .records(PersonSchema)
      .create({ name: `Lara ${old}`, status: "PERSON_STATUS_ACTIVE", contacts: [{ id: "1", email: old }] });
    const account = createAccount(staff, person, { status });
    if (status === "active") setPassword(staff, account.id!, await credentialOf(password));
    // The person is updated in the name of the editor, because his rights decide whether the
    // access moves along with the address.
    new Context(world.store, { orgId: "loja", user: mayMove ? keeper : clerk })
      .records(PersonSchema)
      .update(person.id!, { ...person, contacts: [{ id: "1", email: next }] });
    const captcha_token = makeToken(world.store, "human", old, 5);
    // The new password is asked for under the address that should now be the login: the new one if
    // the access has moved, the old one if it stayed.
    const login = mayMove ? next : old;
    await call(visitor, "POST", "/portal/public/forgot-password", { org_id: "loja", login, captcha_token });
    const subjects = (to: string) => mailsTo(world.store, to).map(({ subject }) => subject);
    const changed = "Seu e-mail no cadastro de Loja mudou";
    // If the access moved, the old mailbox gets the two notices and the new one only the link. If
    // it stayed, the link still goes to the old mailbox, and the new one gets nothing at all.
    expect([subjects(old), subjects(next)]).toEqual(
      mayMove
        ? [["Seu e-mail no portal mudou", changed], ["Nova senha no portal de Loja"]]
        : [["Nova senha no portal de Loja", changed], []],
    );
    // The keeper is told only if the access stayed behind, since then the register and the login
    // have different addresses.
    const told = inboxOf(staff, keeper.id!).filter(({ title }) => title?.includes(`O e-mail de Lara ${old} mudou`));
    expect(told).toHaveLength(mayMove ? 0 : 1);
  });

  it("of one's own gives a stranger nothing of a known CPF", async () => {
    const register = (body: object) =>
      call<{ message: string }>(visitor, "POST", "/portal/public/register", {
        org_id: "loja",
        captcha_token: makeToken(world.store, "human", String(Math.random()), 5),
        ...body,
      });
    const known = await register({ name: "Estranho", cpf_cnpj: people.davi.cpfCnpj, email: "estranho@x.example" });
    const fresh = await register({ name: "Lia Nova", cpf_cnpj: "15350946056", email: "lia@x.example" });
    // The answer must be the same for a CPF that is known and for one that isn't, or it would give
    // away who is a customer. The difference shows only in the mailboxes: the stranger gets no
    // link.
    expect(known).toEqual(fresh);
    expect(tokenIn("estranho@x.example")).toBe("");
    // Neither the name nor the address typed by the stranger has reached the existing record.
    expect(staff.records(PersonSchema).get(ids.davi.person)).toMatchObject({
      name: "Davi Reis",
      contacts: [{ email: "davi@x.example" }],
    });
    const { token } = await call<{ token: string }>(visitor, "POST", "/portal/public/password", {
      token: tokenIn("lia@x.example"),
      password,
    });
    // Choosing the password also signs her in: the answer holds a session token, and the new
    // customer begins with no orders.
    expect(await call(enter(token), "POST", "/portal/orders/list", {})).toMatchObject({ orders: [] });
    expect(accounts(staff).count({ match: { cpfCnpj: "15350946056" } })).toBe(1);
    const titles = () => inboxOf(staff, "loja.admin").map(({ title }) => title);
    // One registration under this name is nothing to report. Only when a second one uses the same
    // name with another CPF, as below, does the staff get a notice.
    expect(titles()).not.toContainEqual(expect.stringContaining("nome Lia Nova"));
    await register({ name: "Lia Nova", cpf_cnpj: "27182818205", email: "outra@x.example" });
    await call(visitor, "POST", "/portal/public/password", { token: tokenIn("outra@x.example"), password });
    expect(titles()).toContainEqual(expect.stringContaining("nome Lia Nova"));
    // She may have been registered by somebody else, and hears of it where the staff reach her.
    const { id, ...lia } = staff.records(PersonSchema).first({ match: { cpfCnpj: "15350946056" } })!;
    // The same phone number twice, bare and with punctuation. The first save sends a message to
    // it, the second sends none, because only the spelling has changed.
    for (const phone of ["31955554444", "(31) 95555-4444"])
      await call(staff, "PUT", "/pessoas", { id, person: { ...lia, contacts: [{ ...lia.contacts![0], phone }] } });
    expect(mailsTo(world.store, "31955554444")).toMatchObject([{ text: expect.stringContaining('começa com "li"') }]);
    expect(mailsTo(world.store, "(31) 95555-4444")).toEqual([]);
  });

  it("opens by an address that the staff has just typed for nobody", async () => {
    const contacts = (email: string) => [{ id: "1", email }];
    const people = staff.records(PersonSchema);
    const cpfCnpj = "71459368282";
    const { id, ...person } = people.create({ name: "Vera Luz", cpfCnpj, contacts: contacts("vera@x.example") });
    // Replaces the address through the staff's route just before the registration, so the new one
    // counts as freshly typed.
    await call(staff, "PUT", "/pessoas", { id, person: { ...person, contacts: contacts("outro@x.example") } });
    const captcha_token = makeToken(world.store, "human", "vera", 5);
    const typed = { name: "Vera Luz", cpf_cnpj: cpfCnpj, email: "outro@x.example", captcha_token };
    await call(visitor, "POST", "/portal/public/register", { org_id: "loja", ...typed });
    const subjects = (to: string) => mailsTo(world.store, to).map(({ subject }) => subject);
    // Registering with the new address sends nothing there. The link goes to the former mailbox,
    // which also hears that the address in the register has changed. The subjects are sorted, so
    // the order of the two mails doesn't matter.
    expect([subjects("outro@x.example"), subjects("vera@x.example").toSorted()]).toEqual([
      [],
      ["Nova senha no portal de Loja", "Seu e-mail no cadastro de Loja mudou"],
    ]);
  });

  it("tells the owner who had typed the mailbox of somebody without any", async () => {
    const user = { name: "Beto", email: "beto@x.example", username: "beto", defaultOrgId: "loja" };
    world.system.users.create({ ...user, orgs: { loja: memberOf("loja", "sales") } }, "beto");
    // Created without contacts, so there is no former mailbox that could be told of the address
    // typed next.
    const { id, ...person } = staff.records(PersonSchema).create({ name: "Zélia", cpfCnpj: "16899535009" });
    const contacts = [{ id: "1", email: "zelia@x.example" }];
    await call(world.as("beto"), "PUT", "/pessoas", { id, person: { ...person, contacts } });
    // Moves the date 33 days ahead, because an address typed just now wouldn't open the access, as
    // the test before shows. Only `Date` is faked; the timers stay real, so that awaited calls
    // still finish.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 33 * 86_400_000 });
    const captcha_token = makeToken(world.store, "human", "zelia", 5);
    const typed = { name: "Zélia", cpf_cnpj: person.cpfCnpj, email: "zelia@x.example", captcha_token };
    await call(visitor, "POST", "/portal/public/register", { org_id: "loja", ...typed });
    vi.useRealTimers();
    // The notice names the member of the staff who typed the address and counts the accesses
    // opened that way on the day.
    expect(inboxOf(staff, "loja.admin").map(({ title }) => title)).toContain(
      "Beto digitou o e-mail de 1 novo acesso ao portal hoje",
    );
  });

  it("tells whoever had an address, whichever way the staff puts another one in its place", async () => {
    const people = staff.records(PersonSchema);
    const told = (to: string) =>
      mailsTo(world.store, to).filter(({ subject }) => subject.includes("no cadastro de")).length;
    // Creates a customer with an address, lets `work` change the register in its own way and gives
    // the number of notices that reached the former address.
    const change = async (name: string, work: (id: string, former: string) => Promise<unknown>) => {
      const former = `${name}@x.example`;
      const { id = "" } = people.create({ name, contacts: [{ id: "1", email: former }] });
      await work(id, former);
      return told(former);
    };
    // The mask limits the update to the contacts, so the name isn't emptied though it isn't sent.
    const put = (id: string, contacts: object[]) =>
      call(staff, "PUT", "/pessoas", { id, person: { contacts }, updateMask: { paths: ["contacts"] } });
    const other = { id: "9", email: "outro@x.example" };
    // Each way has to lead to exactly one notice: the address replaced, another put before it,
    // another put after it, all removed and another added later, and an import of orders that
    // overwrites the customer. In the second and third the former address is still there, and its
    // owner is told all the same.
    expect([
      await change("ana", (id) => put(id, [other])),
      await change("bia", (id, email) => put(id, [other, { id: "1", email }])),
      await change("cris", (id, email) => put(id, [{ id: "1", email }, other])),
      await change("elza", async (id) => {
        // Done in two saves, so that at the second there is no former address left in the register
        // to compare with. Together they still give one notice, not none and not two.
        await put(id, []);
        await put(id, [other]);
      }),
      await change("dora", (id) => {
        const pessoa = { id, nome: "dora", email: other.email };
        const data = JSON.stringify([
          { numero: 9001, pessoa, produtos: [{ nome: "Café", quantidade: 1, valorUnitario: 5 }] },
        ]);
        // With these options the import also updates the customer named in the order, and the
        // e-mail in the file takes the place of the stored one.
        const options = { importPedido: true, importCliente: true, overwriteExistingFields: true };
        return call(staff, "POST", "/pedidos/importa", { tipo: "ped", ...options, data });
      }),
    ]).toEqual([1, 1, 1, 1, 1]);
  });

  it("follows the CPF as the register has it now, and waits for approval where the company wants that", async () => {
    const config = staff.records(ConfigSchema);
    config.update("loja", {
      ...config.get("loja"),
      portalSettings: { enabled: true, allowSelfRegistration: true, requireManualApproval: true },
    });
    const person = staff.records(PersonSchema).create({
      name: "Nina Sá",
      cpfCnpj: "86288366757",
      status: "PERSON_STATUS_ACTIVE",
      contacts: [{ id: "1", email: "nina@x.example" }],
    });
    await call(visitor, "POST", "/portal/public/register", {
      org_id: "loja",
      name: "Nina",
      cpf_cnpj: person.cpfCnpj,
      email: "nina@x.example",
      captcha_token: makeToken(world.store, "human", "nina", 5),
    });
    // The mailbox is proved and the password accepted, but the company wants to approve first, so
    // the answer says that she has to wait.
    expect(
      await call(visitor, "POST", "/portal/public/password", { token: tokenIn("nina@x.example"), password }),
    ).toMatchObject({ message: expect.stringContaining("aguarda a aprovação") });
    const { id } = accounts(staff).first({ match: { personId: person.id } })!;
    await call(staff, "POST", `/portal-users/${id}/approve`);
    // The account keeps a copy of the CPF. Changing the person has to change that copy too, so
    // that the login works with the new number and no longer with the old.
    staff.records(PersonSchema).update(person.id!, { ...person, cpfCnpj: "28625587887" });
    expect(accounts(staff).get(id!).cpfCnpj).toBe("28625587887");
    expect((await login("286.255.878-87")).user).toMatchObject({ name: "Nina Sá" });
    expect(await outcome(login("86288366757"))).toContain("INVALID_CREDENTIALS");

    // Approved before he has chosen a password, he is invited to do so.
    const early = createAccount(
      staff,
      staff.records(PersonSchema).create({ name: "Téo Luz", contacts: [{ email: "teo@x.example" }] }),
      { status: "waiting" },
    );
    // With no password yet, approval leads to "invited" rather than "active", and sends the link
    // that the next call reads from the mailbox.
    expect(await call(staff, "POST", `/portal-users/${early.id}/approve`)).toMatchObject({
      portalUser: { status: "invited" },
    });
    expect(
      await call(visitor, "POST", "/portal/public/password", { token: tokenIn("teo@x.example"), password }),
    ).toHaveProperty("token");
    // Takes the approval out again, so that later tests find the settings they started with.
    config.update("loja", { ...config.get("loja"), portalSettings: { enabled: true, allowSelfRegistration: true } });
  });

  it("asks for a person after a few wrong passwords, but not where he has signed in before", async () => {
    const device_id = "do-davi";
    // This successful login makes the device known for the customer before the wrong attempts
    // begin.
    await login("davi@x.example", password, { device_id });
    // Three failures without a device id. After them even the right password isn't enough and
    // CAPTCHA_REQUIRED comes back.
    for (let attempt = 0; attempt < 3; attempt++)
      expect(await outcome(login("davi@x.example", "errada-123"))).toContain("INVALID_CREDENTIALS");
    expect(await outcome(login("davi@x.example"))).toContain("CAPTCHA_REQUIRED");
    // Two ways lead past the captcha: the device that has signed in before, and a token which
    // proves that a person is there. Somebody else's wrong guesses therefore don't lock the
    // customer out.
    expect(await outcome(login("davi@x.example", password, { device_id }))).toBe("done");
    const captcha_token = makeToken(world.store, "human", "davi", 5);
    expect((await login("davi@x.example", password, { captcha_token })).user).toMatchObject({ name: "Davi Reis" });
  });
});
