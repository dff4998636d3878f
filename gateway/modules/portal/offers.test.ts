/*
 * Drives the customer portal through its routes against one company, and checks what comes of it
 * in answers, stored records, mails and notices. The company, its clinic with a doctor, and three
 * signed-in customers are made once and shared, so the order of the tests matters: the card that
 * ana buys in the first is photographed, renewed and followed up in later ones. Tests that bend a
 * shared record put it back at their end. Dates come from a fake clock, which is taken away after
 * each test. Requests go through `call`, while `system` reads and writes the records directly.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { DayOfWeekJson } from "#schema/agenda/common/common_pb.js";
import { EventSchema } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type {
  PortalAppointmentJson,
  PortalContractJson,
  PortalDailyReportJson,
  PortalOrderJson,
  PortalWorkdayJson,
  PublicRequestViewJson,
} from "#schema/portal/portal_pb.js";
import type { RdoJson } from "#schema/rdo/rdo_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { CARD } from "../../../src/modules/membershipcards/shared/cards.ts";
import { readCustomerSession } from "../../core/access/customers.ts";
import { makeToken } from "../../core/access/proofs.ts";
import { CaseSchema, type CaseInteractionJson } from "#schema/supportcenter/case/case_pb.js";
import { SupportChannelSchema } from "#schema/supportcenter/channel/channel_pb.js";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { workOfDay } from "../../core/starting.ts";
import { eventsBetween } from "../agenda/shared/events.ts";
import { cancelOrder } from "../orders/shared/cancel.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { createAccount, credentialOf, setPassword } from "./accounts.ts";
import { endHolds } from "./authorizations.rules.ts";

let world: TestCompanies;
/**
 * Bound to the company but to no user; it stands in for the office and the bank when a test needs
 * a state and not a route.
 */
let system: Context;
/**
 * Knows an address and no company, so requests made with it name the company in their body as
 * org_id.
 */
let visitor: Context;
/**
 * Looks `world` up at the time of the call, since it has no value before beforeAll has run.
 */
const call: TestCompanies["call"] = (...given) => world.call(...given);
const password = "segredo-1";
const customers = {} as Record<"ana" | "bia" | "cleo", Context>;
const ids = {} as Record<"ana" | "bia" | "cleo" | "doctor" | "clinic" | "partnership" | "resource", string>;
const cpfs = { ana: "52998224725", bia: "11144477735", cleo: "39053344705" };
/**
 * Signs in by the real login route and reads the session back from its token, so the customer's
 * context holds what a visitor would get after typing the password.
 */
const enterAs = async (email: string) =>
  new Context(
    world.store,
    readCustomerSession(
      world.store,
      (await call<{ token: string }>(visitor, "POST", "/portal/login", { org_id: "loja", email, password })).token,
    ),
  );

// Builds the clinic's world in the order in which its records refer to each other: services,
// persons, agreement with prices, schedule, resource, settings, and the customers' accounts last.
beforeAll(async () => {
  world = await makeWholeCompanies([{ id: "loja", name: "Loja", identification: "loja" }]);
  system = new Context(world.store, { orgId: "loja" });
  visitor = new Context(world.store, { ip: "10.0.0.1" });
  // The ids are fixed, so that the tests can name a service such as "plan" without looking it up.
  const service = (id: string, nome: string, valorUnitario: number) =>
    system.records(ServicoSchema).create({ nome, valorUnitario }, id);
  for (const [id, name, price] of [
    ["plan", "Plano", 180],
    ["visit", "Consulta", 200],
    ["exam", "Exame", 90],
    ["return", "Retorno", 60],
  ] as const)
    service(id, name, price);
  const person = (name: string, more: object = {}) =>
    system.records(PersonSchema).create({
      name,
      status: "PERSON_STATUS_ACTIVE",
      contacts: [{ id: "1", email: `${name.toLowerCase()}@x.example` }],
      ...more,
    }).id!;
  // The clinic asks for a valid card, and "plan" is the service by which that card is sold.
  ids.clinic = person("Clínica", { showInPortal: true, requireValidCarteirinha: true, contractServiceId: "plan" });
  ids.doctor = person("Doutora");
  ids.partnership = system.records(PartnershipSchema).create({ name: "Clínica", personId: ids.clinic }).id!;
  const row = { partnershipId: ids.partnership };
  // The agreement's prices differ from the list prices on purpose: the visit costs 200 in the list
  // and 120 here. A result then shows which of them was used.
  system
    .records(PartnershipServiceSchema)
    .create({ ...row, serviceId: "visit", serviceName: "Consulta", amount: 120, commission: 80 });
  system.records(PartnershipServiceSchema).create({ ...row, serviceId: "return", serviceName: "Retorno", amount: 0 });
  system.records(PartnershipServiceSchema).create({ ...row, serviceId: "exam", serviceName: "Exame", amount: 45.5 });
  // The doctor has a third price for the visit, 100, which goes before the agreement's 120. With
  // the exam at 45.50 this makes the 145.50 of the tests below.
  system
    .records(PartnershipProfessionalSchema)
    .create({ ...row, personId: ids.doctor, personName: "Doutora", prices: [{ serviceId: "visit", amount: 100 }] });
  // Open on all seven days from 08:00 to 18:00, so no test fails for the weekday it falls on. With
  // slots of 30 minutes, 14:00 and 14:30 are neighbours.
  const everyDay = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY", "SATURDAY", "SUNDAY"].map((day) => ({
    dayOfWeek: `DAY_OF_WEEK_${day}` as DayOfWeekJson,
    startTime: "08:00",
    endTime: "18:00",
    active: true,
  }));
  const schedule = system.records(ScheduleSchema).create({
    name: "Clínica",
    active: true,
    availability: everyDay,
    config: { defaultEventDuration: 30, slotInterval: 30 },
  });
  ids.resource = system
    .records(ResourceSchema)
    .create({ name: "Doutora", type: "RESOURCE_TYPE_PROFESSIONAL", personId: ids.doctor, scheduleId: schedule.id }).id!;
  // Stored under the company's own id. The setting titularPorConvenio is the one that the club's
  // tests switch on and off, and "Regras." is the text that a card must keep as its accepted
  // terms.
  system.records(ConfigSchema).create(
    {
      ...newConfig(),
      nome: "loja",
      vendasAutorizadas: { titularPorConvenio: true },
      portalSettings: {
        enabled: true,
        contractServiceIds: ["plan"],
        carteirinhaTerms: "Regras.",
        allowDailyReport: true,
        allowServiceOrderRequest: true,
      },
    },
    "loja",
  );
  // One after the other, since each needs the person before the account, and the password before
  // the login.
  for (const name of ["ana", "bia", "cleo"] as const) {
    ids[name] = person(name, { cpfCnpj: cpfs[name] });
    const account = createAccount(system, system.records(PersonSchema).get(ids[name]), { status: "active" });
    setPassword(system, account.id!, await credentialOf(password));
    customers[name] = await enterAs(`${name}@x.example`);
  }
});
afterAll(() => world.close());
// Restores the real clock even after a failed test, so that no date leaks into the next one.
afterEach(() => void vi.useRealTimers());

/**
 * Fakes Date and nothing else: timers keep running, so awaited calls still finish.
 */
const at = (moment: string) => vi.useFakeTimers({ now: new Date(moment), toFake: ["Date"] });
/**
 * Settles the whole value of an order at once, as a Pix payment that went through, and keeps
 * earlier payments. It returns the changed order, from which tests read the new dates.
 */
const pay = (id: string) =>
  changeOrder(
    system,
    id,
    (order) => ({
      ...order,
      pagamentos: [
        ...(order.pagamentos ?? []),
        {
          id: `p${order.id}`,
          situacao: "EFETIVADO",
          tipoPagamento: "PIX",
          valorPago: order.valorTotal,
          valorLiquido: order.valorTotal,
        },
      ],
    }),
    { right: null },
  );
type Contract = { contract: PortalContractJson };
/**
 * The body is spread last, so a test can take back the accepted terms or name another service.
 */
const takeOut = (customer: Context, body: object = {}) =>
  call<Contract>(customer, "POST", "/portal/contracts", { serviceId: "plan", termsAccepted: true, ...body });
/**
 * Cuts an ISO moment to its first ten characters, its date; a missing moment stays undefined.
 */
const day = (moment?: string) => moment?.slice(0, 10);

describe("a membership card", () => {
  // Set by the first test and read by those after it, which therefore cannot run alone.
  let card: PortalContractJson;

  it("is bought once, after its terms were accepted, and makes its holder one of the agreement", async () => {
    at("2027-01-04T15:00:00Z");
    expect(await outcome(takeOut(customers.ana, { termsAccepted: false }))).toContain("aceite o regulamento");
    // The page that she had open showed last year's price.
    expect(await outcome(takeOut(customers.ana, { expectedValue: 170 }))).toContain("O valor mudou para R$ 180,00");
    // The right expected price lets the purchase through. The card is still wholly owed: 180 of
    // 180.
    card = (await takeOut(customers.ana, { expectedValue: 180 })).contract;
    expect(card).toMatchObject({ carteirinha: true, valorTotal: 180, divida: 180 });
    expect(day(card.validade)).toBe("2028-01-04");
    // Asking again while the first card is unpaid gives that same card back, so a double click
    // makes no second debt.
    expect((await takeOut(customers.ana)).contract.id).toBe(card.id);
    // The wording of the terms is stored with the order, and not just the fact that they were
    // accepted.
    expect(orders(system).get(card.id!)).toMatchObject({ tipo: CARD, contract: { acceptedTerms: "Regras." } });
    // Counts ana's rows among the agreement's holders: none after the purchase, one after the
    // payment.
    const holders = () =>
      system.records(PartnershipContactSchema).count({ match: { partnershipId: ids.partnership, personId: ids.ana } });
    expect(holders()).toBe(0);
    pay(card.id!);
    expect(holders()).toBe(1);
    // Once the card is paid, a new purchase is refused with the date up to which it is good,
    // instead of handing the same card back.
    expect(await outcome(takeOut(customers.ana))).toContain("válida até 04/01/2028");
    // What is paid weeks later is good for a whole year all the same.
    const late = (await takeOut(customers.cleo)).contract;
    // Cleo asked on 4 January and pays on 20 February: the year counts from the payment and ends
    // on 20 February 2028.
    at("2027-02-20T15:00:00Z");
    expect(day(pay(late.id!).contract!.recurrenceDueDate)).toBe("2028-02-20");
  });

  it("that was paid in the portal is told to the staff, once", async () => {
    const titles = () => inboxOf(world.as("loja.admin"), "loja.admin").flatMap(({ title, body }) => title + " " + body);
    // Title and body are joined before the search, because the expected text runs from one into
    // the other.
    const told = () => titles().filter((text) => /Carteirinha .* pelo portal Dora · Plano/.test(text)).length;
    const person = system.records(PersonSchema).create({ name: "Dora", contacts: [{ email: "dora@x.example" }] });
    // Dora's context is made from her account without a login, as she needs no password here.
    const dora = new Context(world.store, {
      orgId: "loja",
      customer: createAccount(system, person, { status: "active" }),
    });
    const body = { serviceId: "plan", termsAccepted: true };
    const { contract } = await call<{ contract: PortalContractJson }>(dora, "POST", "/portal/contracts", body);
    // Taken between purchase and payment: the 0 proves that buying alone tells the staff nothing,
    // and the 1 after it that the payment does so once.
    const before = told();
    pay(contract.id!);
    expect([before, told()]).toEqual([0, 1]);
  });

  it("shows a photo once it was approved, and takes pictures only", async () => {
    // The name ends in .svg for all files sent here, so the name cannot be what decides whether
    // one is taken.
    const send = (file: string) =>
      call<Contract>(customers.ana, "POST", `/portal/contracts/${card.id}/photo`, { file, fileName: "eu.svg" });
    expect(await outcome(send(Buffer.from("<svg onload=alert(1)>").toString("base64")))).toContain("JPG, PNG ou WebP");
    // Makes a file of exactly the given size: the eight bytes of the PNG signature, then zeros.
    // That is enough where the kind is judged by the first bytes.
    const pngOf = (bytes: number) =>
      Buffer.concat([Buffer.from("89504e470d0a1a0a", "hex"), Buffer.alloc(bytes - 8)]).toString("base64");
    // Nine bytes above 5 MB are too many, while exactly 5 MB pass. The accepted one also comes as
    // a data URL, so its prefix must not count as content.
    expect(await outcome(send(pngOf(5 * 1024 * 1024 + 9)))).toContain("passa de 5 MB");
    expect(await outcome(send(`data:image/png;base64,${pngOf(5 * 1024 * 1024)}`))).toBe("done");
    const png = pngOf(38);
    // One round of approval: the customer sends a new photo, the office judges the last file of
    // the order, and the customer's own list of cards shows the verdict with its note.
    const judge = async (status: string, note = "") => {
      await send(png);
      const photo = orders(system).get(card.id!).files!.at(-1)!;
      // What was sent as eu.svg is stored as eu.png: the ending follows the content.
      expect(photo).toMatchObject({ fileName: "eu.png", pathTable: "carteirinhas" });
      await call(world.as("loja.admin"), "POST", `/pedidos/${card.id}/files/approval`, {
        fileId: photo.id,
        status,
        note,
      });
      const { cards } = await call<{ cards: PortalContractJson[] }>(customers.ana, "POST", "/portal/cards/list");
      return [cards[0]!.fotoStatus, cards[0]!.fotoObservacao ?? ""];
    };
    expect(await judge("FILE_APPROVAL_STATUS_REJECTED", "Muito escura")).toEqual([
      "FILE_APPROVAL_STATUS_REJECTED",
      "Muito escura",
    ]);
    // The approval follows a rejection, so the empty note also shows that the old one does not
    // stick to the new photo.
    expect(await judge("FILE_APPROVAL_STATUS_APPROVED")).toEqual(["FILE_APPROVAL_STATUS_APPROVED", ""]);
  });

  it("goes on from thirty days before its end, once for each cycle, with number and photo", async () => {
    const renew = () => call<Contract>(customers.ana, "POST", `/portal/contracts/${card.id}/renew`);
    // The card ends on 4 January 2028, and thirty days before that is 5 December 2027. On the 4th
    // the renewal is refused and names the next day; on the 5th it goes through.
    at("2027-12-04T15:00:00Z");
    expect(await outcome(renew())).toContain("a partir de 05/12/2027");
    at("2027-12-05T15:00:00Z");
    const { contract: next } = await renew();
    // A second request in the same cycle finds the renewal that was made and returns it.
    expect((await renew()).contract.id).toBe(next.id);
    // The new year is added to the old end and not to today: it runs to 4 January 2029, and is to
    // be paid by the day on which the first year ends.
    expect([day(next.validade), day(next.prazoPagamento), next.numeroContrato, next.fotoStatus]).toEqual([
      "2029-01-04",
      "2028-01-04",
      card.numeroContrato,
      "FILE_APPROVAL_STATUS_APPROVED",
    ]);
    // A renewal that was cancelled or deleted leaves the card free to be renewed.
    await call(world.as("loja.admin"), "POST", `/pedidos/${next.id}/cancel`, { reason: "Engano" });
    const { contract: again } = await renew();
    await call(world.as("loja.admin"), "DELETE", `/pedidos/${again.id}`);
    // Three different ids: the cancelled one, the deleted one and a fresh one, so neither of the
    // former was handed out again.
    expect(new Set([next.id, again.id, (await renew()).contract.id]).size).toBe(3);
  });

  it("is good for a year when its renewal is paid long after, and takes an unpaid renewal along when it is cancelled", async () => {
    const holder = system.records(PersonSchema).create({ name: "Davi", status: "PERSON_STATUS_ACTIVE" });
    // Does by the office's routes what the portal does for customers elsewhere, and unwraps the
    // order from the answer.
    const staff = (path: string, body: object = {}) =>
      call<{ pedido: PedidoJson }>(world.as("loja.admin"), "POST", `/pedidos${path}`, body).then(
        ({ pedido }) => pedido,
      );
    at("2027-01-04T15:00:00Z");
    const pessoa = { id: holder.id, nome: "Davi" };
    const first = await staff("", { pedido: { tipo: CARD, pessoa, servicos: [{ servicoId: "plan", quantidade: 1 }] } });
    pay(first.id!);
    at("2027-12-20T15:00:00Z");
    // Cloning a paid card in the office makes its renewal.
    const second = await staff(`/${first.id}/clone`);
    at("2029-03-01T15:00:00Z");
    // Paid in March 2029, after the first card's end in January 2028 and the renewal's own year as
    // well. It still gets twelve months from the payment, to 1 March 2030.
    expect(day(pay(second.id!).contract!.recurrenceDueDate)).toBe("2030-03-01");
    const third = await staff(`/${second.id}/clone`);
    // Entered for the wrong person, it goes over with its number and its renewal.
    const twin = system.records(PersonSchema).create({ name: "Davi", status: "PERSON_STATUS_ACTIVE" });
    // The mask names the person alone, so the rest of the order stays as it is.
    await call(world.as("loja.admin"), "PUT", `/pedidos/${second.id}`, {
      pedido: { pessoa: { id: twin.id, nome: "Davi" } },
      updateMask: { paths: ["pessoa"] },
    });
    // The third card is read and not the second, which was changed: the new holder and the number
    // of the very first card must have reached the open renewal too.
    const { pessoa: holderNow, contract } = orders(system).get(third.id!);
    expect([holderNow?.id, contract?.number]).toEqual([twin.id, first.contract!.number]);
    await staff(`/${second.id}/cancel`, { reason: "Saiu" });
    expect(orders(system).get(third.id!).situacao).toBe("CANCELADO");
  });

  // Eva is a customer of her own here, because the cards of the others are in use by the tests
  // around this one.
  it("of a plan that is sold no more is followed by one of the new plan, at its price", async () => {
    at("2027-01-04T15:00:00Z");
    const contacts = [{ id: "1", email: "eva@x.example" }];
    const eva = system.records(PersonSchema).create({ name: "Eva", status: "PERSON_STATUS_ACTIVE", contacts });
    setPassword(system, createAccount(system, eva, { status: "active" }).id!, await credentialOf(password));
    const holder = await enterAs("eva@x.example");
    const old = (await takeOut(holder)).contract;
    pay(old.id!);
    const services = system.records(ServicoSchema);
    // Kept as it was, to be written back at the end; later tests sell "plan" again.
    const owner = system.records(PersonSchema).get(ids.clinic);
    services.create({ nome: "Plano novo", valorUnitario: 220 }, "plan2");
    // The old plan goes inactive and the clinic points to its successor. Both are needed to make
    // the old card one of a plan no longer sold.
    services.update("plan", { ...services.get("plan"), situacao: "INATIVO" });
    system.records(PersonSchema).update(ids.clinic, { ...owner, contractServiceId: "plan2" });
    const next = () => takeOut(holder, { serviceId: "plan2" });
    // While the old card has most of its year left, the new plan cannot be bought beside it.
    expect(await outcome(next())).toContain("Você já tem esta carteirinha");
    at("2027-12-20T15:00:00Z");
    // Within the last thirty days the old plan itself cannot be renewed, as it is off sale; buying
    // the new plan takes the renewal's place.
    expect(await outcome(call(holder, "POST", `/portal/contracts/${old.id}/renew`))).toContain("não é mais oferecido");
    // The new card costs 220, keeps the old number and continues from the old end: 4 January 2028
    // plus a year.
    const { valorTotal, validade, numeroContrato } = (await next()).contract;
    expect([valorTotal, day(validade), numeroContrato]).toEqual([220, "2029-01-04", old.numeroContrato]);
    services.update("plan", { ...services.get("plan"), situacao: "ATIVO" });
    system.records(PersonSchema).update(ids.clinic, owner);
  });

  it("asked for without an account tells nobody who has one, and is made once its owner has said yes", async () => {
    at("2027-12-05T15:00:00Z");
    type Answer = { contract: PublicRequestViewJson };
    // The customer types name, CPF and mail by hand. The captcha proof gets a random subject, so
    // no two requests share one.
    const ask = (cpf_cnpj: string) =>
      call<Answer>(visitor, "POST", "/portal/public/contracts", {
        org_id: "loja",
        contract: { serviceId: "plan", termsAccepted: true },
        customer: { name: "Outra Pessoa", cpf_cnpj, email: "nova@x.example" },
        captcha_token: makeToken(world.store, "human", String(Math.random()), 5),
      });
    // Takes the token out of the link in the mail, as its reader would by opening it.
    const confirm = (email: string) =>
      call<Answer>(visitor, "POST", "/portal/public/contracts/confirm", {
        token: mailsTo(world.store, email)[0]?.action?.path.split("contrata=")[1],
      });
    // All orders as one text: if it is equal before and after, nothing was added and nothing
    // changed.
    const all = () => JSON.stringify(orders(system).list({}));
    const before = all();
    // One CPF belongs to ana, who has an account, and the other to nobody. Equal answers keep the
    // form from telling which is which.
    expect(await ask(cpfs.ana)).toEqual(await ask("86288366757"));
    expect(all()).toBe(before);
    const made = await confirm("nova@x.example");
    // Opening the link a second time repeats the first answer and makes no second card.
    expect(await confirm("nova@x.example")).toEqual(made);
    expect(orders(system).get(made.contract.id!)).toMatchObject({ tipo: CARD, pessoa: { nome: "Outra Pessoa" } });
    // What she has already, its owner reads in her own mailbox's link.
    expect((await confirm("ana@x.example")).contract.id).toBe((await takeOut(customers.ana)).contract.id);
  });

  it("that lapsed long ago is followed by one that begins today, under the same number", async () => {
    at("2031-03-10T15:00:00Z");
    const { pedido } = await call<{ pedido: PedidoJson }>(world.as("loja.admin"), "POST", "/pedidos", {
      pedido: { tipo: CARD, pessoa: { id: ids.ana, nome: "ana" }, servicos: [{ servicoId: "plan", quantidade: 1 }] },
    });
    // The old cards ended long before March 2031, so the new one counts from its own day to 10
    // March 2032. The number stays with the holder over the gap.
    expect([day(pedido.contract!.recurrenceDueDate), pedido.contract!.number]).toEqual([
      "2032-03-10",
      card.numeroContrato,
    ]);
    // The same number entered by hand for bia is refused, since it belongs to ana.
    const other = call(world.as("loja.admin"), "POST", "/pedidos", {
      pedido: { tipo: CARD, pessoa: { id: ids.bia, nome: "bia" }, contract: { number: card.numeroContrato } },
    });
    expect(await outcome(other)).toContain("é de outro titular");
  });
});

describe("an authorization", () => {
  // The cards of the customers are good then.
  beforeEach(() => void at("2027-01-05T15:00:00Z"));
  beforeAll(() => {
    const holder = { partnershipId: ids.partnership, personId: ids.ana };
    const holders = system.records(PartnershipContactSchema);
    // Her card had lapsed when she was made one for 2031.
    expect(holders.exists({ match: holder })).toBe(false);
    holders.create({ ...holder, personName: "ana" });
  });
  // The day after the one that the clock is set to before each test; it is a Wednesday, which
  // matters when the doctor closes that weekday.
  const tomorrow = "2027-01-06";
  // Turns a clock time at the offset -03:00 into UTC, the form in which slots are answered: 14:00
  // becomes 17:00Z.
  const time = (clock: string) => new Date(`${tomorrow}T${clock}:00-03:00`).toISOString();
  // Without a clock time, neither resource nor start is sent: that asks for an authorization with
  // no time booked.
  const wish = (clock?: string) => ({
    partnershipId: ids.partnership,
    professionalId: ids.doctor,
    serviceIds: ["visit", "exam"],
    ...(clock && { resourceId: ids.resource, startTime: time(clock) }),
  });
  const ask = (customer: Context, clock?: string, expectedValue?: number) =>
    call<{ authorization: PortalOrderJson }>(customer, "POST", "/portal/authorizations", {
      ...wish(clock),
      expectedValue,
    });

  // The reason "Doente" is in the doctor's calendar, yet the customer gets a general sentence and
  // an empty list of slots.
  it("finds no time while the doctor is away, and does not hear why", async () => {
    const resources = system.records(ResourceSchema);
    const doctor = resources.get(ids.resource);
    resources.update(ids.resource, { ...doctor, exceptions: [{ date: tomorrow, reason: "Doente" }] });
    const asked = { resourceId: ids.resource, day: tomorrow };
    const answer = await call<{ closedReason: string }>(customers.ana, "POST", "/portal/slots", asked);
    expect(answer).toMatchObject({ slots: [], closedReason: "Sem atendimento neste dia." });
    // Puts the doctor back, or the following tests would find no free time on this day.
    resources.update(ids.resource, doctor);
  });

  it("is for holders with a valid card, at the prices of the agreement and its doctor, and takes a free time", async () => {
    // Bia has no card at this point, so she is sent to take one out first.
    expect(await outcome(ask(customers.bia, "14:00"))).toContain("Contrate o convênio");
    pay((await takeOut(customers.bia)).contract.id!);
    // Expecting the agreement's 120 is refused, as the true sum is 100 for the doctor's visit plus
    // 45.50 for the exam.
    expect(await outcome(ask(customers.bia, "14:00", 120))).toContain("O valor mudou para R$ 145,50");
    const { authorization } = await ask(customers.bia, "14:00", 145.5);
    expect(authorization).toMatchObject({ valorTotal: 145.5, divida: 145.5 });
    const stored = orders(system).get(authorization.id!);
    // The doctor's price replaces what the customer pays, but the commission of 80 still comes
    // from the agreement's row. The exam has none and reads as 0.
    expect(stored.servicos!.map(({ valorUnitario, repasseValor = 0 }) => [valorUnitario, repasseValor])).toEqual([
      [100, 80],
      [45.5, 0],
    ]);
    const { slots } = await call<{ slots: { startTime: string }[] }>(customers.ana, "POST", "/portal/slots", {
      resourceId: ids.resource,
      day: tomorrow,
    });
    // The time is gone for ana in both ways: it is not among the slots, and asking for it all the
    // same is refused. The next half hour is still free.
    expect(slots.map(({ startTime }) => startTime)).not.toContain(time("14:00"));
    expect(await outcome(ask(customers.ana, "14:00"))).toContain("SLOT_TAKEN");
    expect(await outcome(ask(customers.ana, "14:30"))).toBe("done");
    pay(authorization.id!);
    // Paying the order confirms its time in the agenda, without anyone of the office doing so.
    expect(system.records(EventSchema).get(stored.agendaEventId!).status).toBe("EVENT_STATUS_CONFIRMED");
    // The office cancels or deletes the time: what was paid for it is said, and goes along only where that is meant.
    const office = (verb: string, path = "", body = {}) =>
      outcome(call(world.as("loja.admin"), verb, `/agenda/events/${stored.agendaEventId}${path}`, body));
    // Order and agenda event are read together, since they have to change together or not at all.
    const states = () => [
      orders(system).get(authorization.id!).situacao,
      system.records(EventSchema).get(stored.agendaEventId!).status,
    ];
    // Deleting and plain cancelling are both refused once there is money on the time. The states
    // after it show that neither half was carried out.
    for (const refused of [office("DELETE"), office("POST", "/cancel", { reason: "Médico doente" })])
      expect(await refused).toMatch(/EVENT_PAID.*R\$.* estão pagos por este compromisso/);
    expect(states()).toEqual(["FECHADO", "EVENT_STATUS_CONFIRMED"]);
    // With cancelPaid the office says that it means the paid order too, and both are cancelled.
    expect(await office("POST", "/cancel", { reason: "Médico doente", cancelPaid: true })).toBe("done");
    expect(states()).toEqual(["CANCELADO", "EVENT_STATUS_CANCELLED"]);
  });

  it("asked for by who has signed in holds few times, each for half an hour, and none while the doctor is away", async () => {
    // An offered Pix method gives the checkout a way to be paid.
    system.records(PaymentMethodSchema).create({
      nome: "Pix",
      tipoPagamento: "PIX",
      disponivelCheckout: true,
      integration: { gateway: "PIX", gatewayPix: { chavePix: cpfs.ana } },
    });
    const made = [];
    // An authorization without a time comes first and holds nothing: three times can still be held
    // after it, and the fourth is refused.
    await ask(customers.bia);
    for (const clock of ["09:00", "09:30", "10:00"]) made.push((await ask(customers.bia, clock)).authorization);
    expect(await outcome(ask(customers.bia, "10:30"))).toContain("à espera de pagamento");
    // The moment is passed in, so the half hour can run out without moving the clock: 31 minutes
    // later all three holds are cancelled.
    endHolds(system, new Date(Date.now() + 31 * 60_000));
    expect(made.map(({ id }) => orders(system).get(id!).situacao)).toEqual(["CANCELADO", "CANCELADO", "CANCELADO"]);
    const told = mailsTo(world.store, "bia@x.example").filter(({ subject }) =>
      subject.includes("não está mais reservado"),
    );
    // Three mails for three lost times, each naming its own; the first of the list tells of 10:00
    // on 6 January.
    expect([told.length, told[0]!.text]).toEqual([3, expect.stringContaining("06/01/2027 às 10:00")]);
    // Without a time she would come any day.
    const ended = () =>
      mailsTo(world.store, "bia@x.example").filter(({ subject }) => subject === "O seu pedido não vale mais: Clínica");
    expect(ended()).toHaveLength(1);
    // Who has asked anew and paid that comes.
    await ask(customers.bia);
    // Two are asked for and one is paid. When the unpaid one ends, the count stays at 1.
    pay((await ask(customers.bia)).authorization.id!);
    endHolds(system, new Date(Date.now() + 31 * 60_000));
    expect(ended()).toHaveLength(1);

    const owner = system.records(PersonSchema).get(ids.clinic);
    const resource = system.records(ResourceSchema).get(ids.resource);
    // The clinic now insists on a time while its one doctor is inactive, so an authorization
    // without a time cannot be had either. Both records are restored right after.
    system.records(PersonSchema).update(ids.clinic, { ...owner, authorizationRequiresSchedule: true });
    system.records(ResourceSchema).update(ids.resource, { ...resource, inactive: true });
    expect(await outcome(ask(customers.bia))).toContain("não tem horários agora");
    system.records(ResourceSchema).update(ids.resource, resource);
    system.records(PersonSchema).update(ids.clinic, owner);
  });

  it("stays owed once the staff have confirmed its time, or it has begun", async () => {
    const made = [];
    for (const clock of ["09:00", "09:30"]) made.push((await ask(customers.bia, clock)).authorization.id!);
    // Two ways out of the half hour: the office confirms the first event, and the second is moved
    // to begin one minute from now.
    const [confirmed, begun] = made.map((id) => orders(system).get(id).agendaEventId);
    await call(world.as("loja.admin"), "POST", `/agenda/events/${confirmed}/confirm`);
    const event = system.records(EventSchema).get(begun!);
    system.records(EventSchema).update(begun!, { ...event, startTime: new Date(Date.now() + 60_000).toISOString() });
    // At 31 minutes both would have lapsed as plain holds. They stay pending: one was promised by
    // the office, and the other has begun.
    endHolds(system, new Date(Date.now() + 31 * 60_000));
    expect(made.map((id) => orders(system).get(id).situacao)).toEqual(["PENDENTE", "PENDENTE"]);
    // What she owes for times that are over keeps her from no other one.
    made.push((await ask(customers.bia, "10:00")).authorization.id!);
    // At 13:00 of the next day all three times are over. A fourth can be asked for, although three
    // are still unpaid.
    vi.setSystemTime(Date.parse(time("13:00")));
    made.push((await ask(customers.bia, "15:00")).authorization.id!);
    // Cancels all four, so that no open hold counts against bia in the next tests.
    for (const id of made) cancelOrder(system, id, "Teste", null);
  });

  it("that costs nothing holds ten times at most", async () => {
    const free = (clock: string) =>
      outcome(call(customers.bia, "POST", "/portal/authorizations", { ...wish(clock), serviceIds: ["return"] }));
    // Twelve half hours in a row: place 0 is 11:00, place 1 is 11:30 and place 11 is 16:30.
    const clocks = Array.from({ length: 12 }, (_, place) => `${11 + Math.floor(place / 2)}:${place % 2 ? "30" : "00"}`);
    const answers = [];
    // Asked one by one, since each answer depends on how many times are held already.
    for (const clock of clocks) answers.push(await free(clock));
    // The bound is "at most", and the last answer must name the limit itself, so a time refused
    // for another reason cannot make the test pass.
    expect(answers.filter((answer) => answer === "done").length).toBeLessThanOrEqual(10);
    expect(answers.at(-1)).toContain("Você já tem 10 horários");
    // Removes bia's events from 11:00 on, or her ten free times would block the day for the tests
    // below.
    for (const event of system.records(EventSchema).list({ match: { customerId: ids.bia } }))
      if (event.startTime! >= time("11:00")) system.records(EventSchema).remove(event.id!);
  });

  it("a time without an authorization moves once, also from a page that still shows the old one", async () => {
    const doctor = system.records(PersonSchema).get(ids.doctor);
    // The doctor is shown in the portal for this test alone, as here she is booked directly and
    // not through the agreement.
    system.records(PersonSchema).update(ids.doctor, { ...doctor, showInPortal: true });
    const move = (clock: string, replacesId = "") =>
      call<{ appointment: PortalAppointmentJson }>(customers.cleo, "POST", "/portal/appointments", {
        ...{ resourceId: ids.resource, startTime: time(clock), replacesId },
      });
    const { id } = (await move("15:00")).appointment;
    // The array is filled in order, so the first move is done before the second begins. The second
    // still names the event that was replaced, and must not leave cleo with two times.
    expect([await outcome(move("15:30", id)), await outcome(move("17:00", id))]).toEqual([
      "done",
      expect.stringContaining("ALREADY_MOVED"),
    ]);
    system.records(PersonSchema).update(ids.doctor, doctor);
  });

  it("keeps its time when the doctor closes the day, and both she and the company are told", async () => {
    // A paid time on the Wednesday that is about to be closed.
    const { authorization } = await ask(customers.bia, "11:00");
    pay(authorization.id!);
    const doctor = createAccount(system, system.records(PersonSchema).get(ids.doctor), { status: "active" });
    setPassword(system, doctor.id!, await credentialOf(password));
    const herself = await enterAs("doutora@x.example");
    const { days } = await call<{ days: PortalWorkdayJson[] }>(herself, "GET", "/portal/my-agenda");
    // Sends back the week as it was read with Wednesday switched off; the body can add the consent
    // to keep what is booked.
    const save = (body: object = {}) =>
      call<{ days: PortalWorkdayJson[] }>(herself, "PUT", "/portal/my-agenda", {
        days: days.map((one) => ({ ...one, active: one.dayOfWeek !== "DAY_OF_WEEK_WEDNESDAY" })),
        ...body,
      });
    const { scheduleId } = system.records(ResourceSchema).get(ids.resource);
    // A series in the same schedule from Monday, 11 January, so that it also falls on a closed
    // Wednesday.
    const daily = { startTime: "2027-01-11T20:00:00Z", endTime: "2027-01-11T20:30:00Z", recurrenceRule: "FREQ=DAILY" };
    const resources = [{ resourceId: ids.resource }];
    system
      .records(EventSchema)
      .create({ title: "Curativo", scheduleId, seriesScheduleId: scheduleId, resources, ...daily });
    // The first attempt is refused and lists day, time and customer of what is booked. Saved with
    // keepsBooked, the day closes; the week starts on Monday, so place 2 is Wednesday.
    expect(await outcome(save())).toContain("06/01/2027 às 11:00, bia");
    expect((await save({ keepsBooked: true })).days[2]!.active).toBe(false);
    // The window lies on the following Wednesday, the 13th: the series still shows its event
    // there, although the doctor no longer works that day.
    const ofWednesday = eventsBetween(system, Date.parse("2027-01-13T12:00Z"), Date.parse("2027-01-14T02:00Z"));
    expect(ofWednesday).toMatchObject([{ title: "Curativo" }]);
    for (const event of system.records(EventSchema).list({ match: { title: "Curativo" } }))
      system.records(EventSchema).remove(event.id!);
    const { agendaEventId = "" } = orders(system).get(authorization.id!);
    expect(system.records(EventSchema).get(agendaEventId).status).toBe("EVENT_STATUS_CONFIRMED");
    // Made for the wrong person: the right one is reminded of it.
    const pessoa = { id: ids.cleo, nome: "cleo" };
    // Changing the person of the order must carry over to the event, with the mail address too, as
    // reminders go there.
    changeOrder(system, authorization.id!, (order) => ({ ...order, pessoa }), { right: null });
    expect(system.records(EventSchema).get(agendaEventId)).toMatchObject({
      customerId: ids.cleo,
      customerEmail: "cleo@x.example",
    });
    // Empties the availability that the doctor saved for herself, so that the next test can book
    // this Wednesday again.
    system
      .records(ResourceSchema)
      .update(ids.resource, { ...system.records(ResourceSchema).get(ids.resource), availability: [] });
  });

  it("asked for without an account tells nothing of a person, and gives its time back when nobody pays", async () => {
    type Answer = { authorization: PublicRequestViewJson };
    // The typed name and mail stay the same while the CPF varies, bia's by default; differences in
    // the outcome come from the CPF.
    const ask = (clock: string, more: object = {}, cpf_cnpj = cpfs.bia) =>
      call<Answer>(visitor, "POST", "/portal/public/authorizations", {
        org_id: "loja",
        authorization: { ...wish(clock), ...more },
        customer: { name: "Outra Pessoa", cpf_cnpj, email: "outra@x.example" },
        captcha_token: makeToken(world.store, "human", String(Math.random()), 5),
      });
    const tokenFor = (email: string) => mailsTo(world.store, email)[0]?.action?.path.split("confirma=")[1];
    // The default is worked out at each call, so it takes the token from bia's own mailbox as it
    // stands then, and not from the address that was typed.
    const confirm = (token = tokenFor("bia@x.example")) =>
      call<Answer>(visitor, "POST", "/portal/public/authorizations/confirm", { token });
    const send = async (clock: string, more: object = {}) => {
      await ask(clock, more);
      return confirm();
    };
    // Whoever typed the CPF reads the same for each, and nothing is made of it before its owner has said yes.
    const before = orders(system).count({});
    // The second CPF belongs to nobody on file. The answer is the same, and only then does the
    // typed address get a link of its own.
    expect(await ask("16:00")).toEqual(await ask("16:00", {}, "15350946056"));
    expect([orders(system).count({}), tokenFor("outra@x.example")]).toEqual([before, expect.any(String)]);
    const again = await confirm();
    // Confirming twice gives the same authorization. It is cancelled next, because one open
    // request would block the following.
    expect(await confirm()).toEqual(again);
    cancelOrder(system, again.authorization.id!, "Teste", null);
    const { authorization } = await send("16:00");
    // The answer to a confirmed request names neither the person nor the CPF that it found on
    // file.
    expect(JSON.stringify(authorization)).not.toMatch(/bia|11144477735/i);
    // One open request is enough for a CPF, and it lasts until it is paid, cancelled or has
    // lapsed.
    expect(await outcome(send("16:30"))).toContain("REQUEST_OPEN");
    // What was typed, another name and another address, has not overwritten the person on file.
    expect(system.records(PersonSchema).get(ids.bia)).toMatchObject({
      name: "bia",
      contacts: [{ email: "bia@x.example" }],
    });
    const { agendaEventId } = orders(system).get(authorization.id!);
    // Just before and just after the half hour: at 29 minutes the order is pending, at 31 it is
    // cancelled and its event with it.
    endHolds(system, new Date(Date.now() + 29 * 60_000));
    expect(orders(system).get(authorization.id!).situacao).toBe("PENDENTE");
    endHolds(system, new Date(Date.now() + 31 * 60_000));
    expect([
      orders(system).get(authorization.id!).situacao,
      system.records(EventSchema).get(agendaEventId!).status,
    ]).toEqual(["CANCELADO", "EVENT_STATUS_CANCELLED"]);
    // What costs nothing is never paid for: one time is enough for a CPF all the same.
    const free = { serviceIds: ["return"] };
    expect([await outcome(send("16:00", free)), await outcome(send("16:30", free))]).toEqual([
      "done",
      expect.stringContaining("REQUEST_OPEN"),
    ]);
  });
});

describe("an agreement that comes with a monthly service", () => {
  let club: string;
  // Reads the customer's standing from the list that the portal shows him. The club must be in it,
  // or the lookup fails.
  const access = async (customer: Context) =>
    (
      await call<{ agreements: { id: string; access: string }[] }>(customer, "POST", "/portal/partnerships/list")
    ).agreements.find(({ id }) => id === club)!.access;
  // No terms are accepted here: the club is a plain monthly contract and not a card with rules.
  const join = async (customer: Context) =>
    (await call<Contract>(customer, "POST", "/portal/contracts", { serviceId: "club" })).contract;
  // Switches one setting and spreads the rest of the stored settings, so that the portal stays
  // enabled.
  const holdersByContract = (asks: boolean) =>
    system.records(ConfigSchema).update("loja", {
      ...system.records(ConfigSchema).get("loja"),
      vendasAutorizadas: { titularPorConvenio: asks },
    });

  beforeAll(() => {
    system.records(ServicoSchema).create({ nome: "Clube", valorUnitario: 69.9 }, "club");
    const person = system.records(PersonSchema).create({
      name: "Clube",
      status: "PERSON_STATUS_ACTIVE",
      showInPortal: true,
      contractServiceId: "club",
    });
    club = system.records(PartnershipSchema).create({ name: "Clube", personId: person.id }).id!;
    for (const serviceId of ["visit", "exam"])
      system.records(PartnershipServiceSchema).create({ partnershipId: club, serviceId, serviceName: serviceId });
  });
  // The setting goes back to what the shared company began with, as the last run leaves it off.
  afterAll(() => void holdersByContract(true));

  // Runs twice, with and without registered holders, because access has to come out the same in
  // both. Each run ends with cleo at "offer", which is where the next one starts.
  it.each([true, false])("serves while it is paid, with holders registered: %s", async (asks) => {
    at("2027-01-04T15:00:00Z");
    holdersByContract(asks);
    expect(await access(customers.cleo)).toBe("offer");
    const first = await join(customers.cleo);
    expect(await access(customers.cleo)).toBe("payment");
    pay(first.id!);
    expect(await access(customers.cleo)).toBe("ready");
    // What he pays for serves him, also when the company sells it as another service to the next one.
    const owner = system.records(PersonSchema).get(system.records(PartnershipSchema).get(club).personId!);
    // The club now sells itself by another service. Cleo's contract for the old one keeps serving
    // her, and the owner is put back after.
    system.records(PersonSchema).update(owner.id!, { ...owner, contractServiceId: "visit" });
    expect(await access(customers.cleo)).toBe("ready");
    system.records(PersonSchema).update(owner.id!, owner);
    // Entered for the wrong customer, it serves the right one.
    const hand = (id: string) =>
      void changeOrder(system, first.id!, (order) => ({ ...order, pessoa: { id, nome: "x" } }), { right: null });
    hand(ids.ana);
    expect([await access(customers.ana), await access(customers.cleo)]).toEqual(["ready", "offer"]);
    hand(ids.cleo);
    // Nobody pays for two of them by mistake.
    expect(await outcome(join(customers.cleo))).toContain("CONTRACT_RUNS");
    // The next month is due, and nobody pays it.
    at("2027-02-01T15:00:00Z");
    // The clone is the next month of the same contract. On 1 February the paid month still runs,
    // so access stays; by the 10th it is over and payment is asked for.
    const { pedido: next } = await call<{ pedido: PedidoJson }>(
      world.as("loja.admin"),
      "POST",
      `/pedidos/${first.id}/clone`,
    );
    expect(await access(customers.cleo)).toBe("ready");
    at("2027-02-10T15:00:00Z");
    expect(await access(customers.cleo)).toBe("payment");
    const holders = () =>
      system.records(PartnershipContactSchema).count({ match: { partnershipId: club, personId: ids.cleo } });
    // Once a day, the list of holders follows.
    if (asks) await workOfDay(world.store);
    // With registered holders the daily work takes the row out, which gives 0. Without them that
    // work is not run here and the row stays, yet access is "payment" both times: it does not rest
    // on the list alone.
    expect([holders(), await access(customers.cleo)]).toEqual([asks ? 0 : 1, "payment"]);
    pay(next.id!);
    expect(await access(customers.cleo)).toBe("ready");
    // The later month is cancelled first and then the contract it came from, after which the club
    // is on offer again.
    cancelOrder(system, next.id!, "Desistiu", null);
    cancelOrder(system, first.id!, "Desistiu", null);
    expect(await access(customers.cleo)).toBe("offer");
  });

  it("begins on the day of its payment, at the price that was offered last", async () => {
    at("2027-03-01T15:00:00Z");
    const first = await join(customers.bia);
    // As long as the price is the same, asking again returns the unpaid contract.
    expect((await join(customers.bia)).id).toBe(first.id);
    system.records(ServicoSchema).update("club", { nome: "Clube", valorUnitario: 89.9 });
    at("2027-03-29T15:00:00Z");
    // After the price went from 69.90 to 89.90, a new request cancels the unpaid contract and
    // makes one at the new price.
    const { id = "", valorTotal } = await join(customers.bia);
    expect([valorTotal, orders(system).get(first.id!).situacao]).toEqual([89.9, "CANCELADO"]);
    at("2027-04-10T15:00:00Z");
    // Paid on 10 April, twelve days after it was asked for: the month runs from that day to 10
    // May, so no paid days are lost.
    const { contract, valorTotal: paid, divida = 0 } = pay(id);
    expect([day(contract!.startDate), day(contract!.recurrenceDueDate), paid, divida]).toEqual([
      "2027-04-10",
      "2027-05-10",
      89.9,
      0,
    ]);
    expect(await access(customers.bia)).toBe("ready");
    // What the company no longer does is no longer offered.
    const offered = async () =>
      (
        await call<{ agreements: { id: string; services: { serviceId: string }[] }[] }>(
          customers.bia,
          "POST",
          "/portal/partnerships/list",
        )
      ).agreements
        .find((one) => one.id === club)!
        .services.map(({ serviceId }) => serviceId);
    const exam = system.records(ServicoSchema).get("exam");
    system.records(ServicoSchema).update("exam", { ...exam, situacao: "INATIVO" });
    // The exam is still in the agreement's own list, but its service is inactive, so just the
    // visit is offered.
    expect(await offered()).toEqual(["visit"]);
    system.records(ServicoSchema).update("exam", exam);
  });
});

it("a daily report of two people counts sixteen hours, is closed to its customer once finished, and open to the staff", async () => {
  const { order } = await call<{ order: PortalOrderJson }>(customers.ana, "POST", "/portal/service-orders", {
    descricao: "Portão não abre",
  });
  // From 11:00 to 20:00 are nine hours, less 60 minutes of break: eight for each, and 960 minutes
  // for the two.
  const crew = ["Davi", "Lia"].map((nome) => ({
    nome,
    entrada: "2027-03-05T11:00:00Z",
    saida: "2027-03-05T20:00:00Z",
    intervaloMinutos: 60,
  }));
  const send = (verb: string, path: string, body: object = {}) =>
    call<{ report: PortalDailyReportJson }>(customers.ana, verb, path, body).then(({ report }) => report);
  const made = await send("POST", `/portal/service-orders/${order.id}/daily-reports`, {
    dataExecucao: "2027-03-05T15:00:00Z",
    equipe: crew,
  });
  expect(made).toMatchObject({ codigo: `${order.numero}-1`, totalMinutos: 960 });
  // Two devices add to it, and one takes a worker off: each row is paid.
  const [davi, lia] = made.equipe!;
  // Sends the time stamp of the first reading each time, as a device does that has not seen what
  // the other one saved.
  const save = (equipe: object[]) =>
    send("PUT", `/portal/daily-reports/${made.id}`, {
      dataExecucao: made.dataExecucao,
      updatedAt: made.updatedAt,
      equipe,
    });
  // One minute on, so that what is saved now carries a later time than the report the devices had
  // read.
  vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ["Date"] });
  await save([davi!, lia!, { ...crew[0], nome: "Rui" }]);
  // The second device knows nothing of Rui and leaves Lia out. Rui stays, since he was added after
  // its reading; Lia goes, since she was there and was taken off.
  expect((await save([davi!, { ...crew[0], nome: "Ivo" }])).equipe!.map(({ nome }) => nome)).toEqual([
    "Davi",
    "Ivo",
    "Rui",
  ]);
  expect(await send("POST", `/portal/daily-reports/${made.id}/finalize`)).toMatchObject({ finalizado: true });
  // Finishing a finished report is no error and gives the same answer, so a repeated tap does no
  // harm.
  expect(await send("POST", `/portal/daily-reports/${made.id}/finalize`)).toMatchObject({ finalizado: true });
  // From here on the customer can no longer change it, while the office can open it again.
  expect(
    await outcome(send("PUT", `/portal/daily-reports/${made.id}`, { dataExecucao: "2027-03-05T15:00:00Z" })),
  ).toContain("RELATORIO_TRAVADO");
  expect(await outcome(call(world.as("loja.admin"), "POST", `/rdo/${made.id}/reabre`))).toBe("done");

  // By the hours of the company's own people he is billed: he may read them.
  const { rdo } = await call<{ rdo: RdoJson }>(world.as("loja.admin"), "POST", "/rdo", {
    rdo: { pedidoId: order.id, dataExecucao: "2027-03-06T15:00:00Z", equipe: [{ ...crew[0], pessoaNome: "Davi" }] },
  });
  const path = `/portal/daily-reports/${rdo.id}`;
  expect(await send("GET", path)).toMatchObject({ daEmpresa: true, totalMinutos: 480 });
  // Reading is all that the customer may do with it: both changing and finishing are refused.
  for (const [verb, more, body] of [
    ["PUT", "", { dataExecucao: "2027-03-06T15:00:00Z", equipe: [] }],
    ["POST", "/finalize", {}],
  ] as const)
    expect(await outcome(send(verb, path + more, body))).toContain("só ela pode alterá-lo");
});

it("an answer reaches the customer by mail once he has left the portal, where he reads it too", async () => {
  const staff = world.as("loja.admin");
  // Without a mail channel there would be nothing to send the later answer through; it is removed
  // at the end.
  const { id: mail } = staff.records(SupportChannelSchema).create({ name: "Contato", type: "CHANNEL_EMAIL" });
  const text = "Onde está o meu pedido?";
  const { conversationId } = await call<{ conversationId: string }>(customers.cleo, "POST", "/portal/support", {
    text,
  });
  const answer = async (content: string) =>
    (
      await call<{ interaction: CaseInteractionJson }>(
        staff,
        "POST",
        `/supportcenter/cases/${conversationId}/messages`,
        { content },
      )
    ).interaction;
  // Given at once, while the customer still counts as present, the answer goes by the portal.
  expect((await answer("Já vejo")).channel).toBe("CHANNEL_WEB");
  // Ten minutes without a sign of the customer: the next answer takes the mail channel to the
  // address on file.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10 * 60_000 });
  try {
    expect(await answer("Chega hoje")).toMatchObject({
      channelId: mail,
      channelMetadata: { address: "cleo@x.example" },
    });
    const path = `/portal/support/${conversationId}/messages/list`;
    const { messages } = await call<{ messages: { text: string }[] }>(customers.cleo, "POST", path);
    // The answer sent by mail is in the portal's conversation too, in the order in which all were
    // written.
    expect(messages.map((message) => message.text)).toEqual([text, "Já vejo", "Chega hoje"]);
  } finally {
    // The clock and the channel are put back even if a check fails, so that the next test's
    // answers are not sent by mail.
    vi.useRealTimers();
    staff.records(SupportChannelSchema).delete(mail!);
  }
});

it("a message reaches the team, and its answer the customer who asked", async () => {
  const { conversationId } = await call<{ conversationId: string }>(customers.ana, "POST", "/portal/support", {
    text: "Meu pedido chegou quebrado",
  });
  await call(world.as("loja.admin"), "POST", `/supportcenter/cases/${conversationId}/messages`, {
    content: "Vamos trocar",
  });
  const { messages } = await call<{ messages: { text: string; own?: boolean }[] }>(
    customers.ana,
    "POST",
    `/portal/support/${conversationId}/messages/list`,
  );
  // The mark is read with false as its default, since an answer of the team may come without it.
  expect(messages.map(({ text, own = false }) => [text, own])).toEqual([
    ["Meu pedido chegou quebrado", true],
    ["Vamos trocar", false],
  ]);
  // Another customer gets "not found" for this conversation, which does not tell him that it
  // exists.
  expect(await outcome(call(customers.bia, "POST", `/portal/support/${conversationId}/messages/list`))).toContain(
    "NOT_FOUND",
  );

  const staff = world.as("loja.admin");
  // The team takes two customers for one: still each reads his own words, and no others.
  const write = (who: keyof typeof customers, text: string) =>
    call<{ conversationId: string }>(customers[who], "POST", "/portal/support", { text });
  // Collects from all conversations that a customer is shown just the texts marked as his own,
  // which is where a mix-up of two persons would appear.
  const reads = async (who: keyof typeof customers) => {
    const list = await call<{ conversations: { id: string }[] }>(customers[who], "POST", "/portal/support/list");
    const talks = list.conversations.map(({ id }) =>
      call<{ messages?: { text: string; own: boolean }[] }>(
        customers[who],
        "POST",
        `/portal/support/${id}/messages/list`,
      ),
    );
    return (await Promise.all(talks)).flatMap(({ messages = [] }) =>
      messages.flatMap(({ text, own }) => (own ? text : [])),
    );
  };
  const other = await write("bia", "Quanto devo?");
  // The case's visitorId is the contact that the team sees, and that is what gets merged.
  const contact = (id: string) => staff.records(CaseSchema).get(id).visitorId;
  // Bia's contact is merged into ana's, so for the team both conversations now belong to one.
  await call(staff, "POST", "/supportcenter/visitor-merges", {
    targetId: contact(conversationId),
    sourceId: contact(other.conversationId),
  });
  // Written after the merge: the new text must still count as bia's, and ana must see neither it
  // nor the older question about debts.
  await write("bia", "Meu CPF é 123");
  expect(await reads("bia")).toContain("Meu CPF é 123");
  expect((await reads("ana")).join()).not.toMatch(/devo|CPF/);
  expect((await reads("bia")).join()).not.toContain("quebrado");
});
