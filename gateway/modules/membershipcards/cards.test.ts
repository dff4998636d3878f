/*
 * Plays the life of a membership card through the gateway, from its making over payment, renewal
 * and correction to its cancelling. One company is set up for all tests, which keep apart by
 * making new holders. `Holder.on` sets a faked clock, the holder's other methods act at the desk
 * or in the portal and mostly answer an order's id, and `days` reads the stored orders back as
 * text to compare. Most rules stand as rows of one table with a shared runner; the tests after it
 * cover warnings, photos and refused commands, and the last one tries random orders of steps.
 */
import "../../core/zone.ts";
import fc from "fast-check";
import { afterAll, afterEach, beforeAll, expect, it, vi } from "vitest";
import type { DayOfWeekJson } from "#schema/agenda/common/common_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipContactSchema } from "#schema/partnershipcontact/partnershipcontact_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import type { PortalContractJson } from "#schema/portal/portal_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { dayText, startOf } from "../../../src/core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../src/core/money/dueDates.ts";
import { CARD, daysOf, isPaid } from "../../../src/modules/membershipcards/shared/cards.ts";
import { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { createAccount } from "../portal/accounts.ts";

let world: TestCompanies;
let system: Context;
let club: string;
let professionalId: string;
let resourceId: string;
/**
 * Looks `world` up only when it is called, because `beforeAll` has not filled it yet when this
 * line runs.
 */
const call: TestCompanies["call"] = (...given) => world.call(...given);

beforeAll(async () => {
  world = await makeWholeCompanies([{ id: "loja", name: "Loja", identification: "loja" }]);
  system = new Context(world.store, { orgId: "loja" });
  // The service that stands for the plan is kept on the partner's person record, and the
  // partnership points there by `personId`. Without that id the gateway's `agreements` would skip
  // the partnership.
  const agreement = (name: string, contractServiceId: string) => {
    const person = system.records(PersonSchema).create({
      ...{ name, contractServiceId, status: "PERSON_STATUS_ACTIVE" },
      ...{ showInPortal: true, requireValidCarteirinha: true },
    });
    return system.records(PartnershipSchema).create({ name, personId: person.id }).id!;
  };
  // The names serve as record ids too, so that tests can write "P" or "Q" wherever a service id is
  // wanted.
  for (const [id, price] of Object.entries({ P: 180, Q: 90, visit: 200 }))
    system.records(ServicoSchema).create({ nome: id, valorUnitario: price }, id);
  // P and Q belong to two different agreements, so cards for them share neither a service nor an
  // agreement and count as different plans.
  club = agreement("Clube", "P");
  agreement("Academia", "Q");
  system
    .records(PartnershipServiceSchema)
    .create({ partnershipId: club, serviceId: "visit", serviceName: "Consulta", amount: 120 });
  const doctor = system.records(PersonSchema).create({ name: "Doutora", status: "PERSON_STATUS_ACTIVE" }).id!;
  const row = { partnershipId: club, personId: doctor, personName: "Doutora" };
  system.records(PartnershipProfessionalSchema).create(row);
  // Open on weekdays from 08:00 to 18:00. The days that the examples ask for, 20/01/2027 and
  // 10/03/2027, are both Wednesdays.
  const availability = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY"].map((day) => ({
    dayOfWeek: `DAY_OF_WEEK_${day}` as DayOfWeekJson,
    ...{ startTime: "08:00", endTime: "18:00", active: true },
  }));
  const config = { defaultEventDuration: 30, slotInterval: 30, allowOverlap: true };
  const schedule = system.records(ScheduleSchema).create({ name: "Clube", active: true, availability, config });
  const professional = { name: "Doutora", type: "RESOURCE_TYPE_PROFESSIONAL", personId: doctor } as const;
  professionalId = doctor;
  resourceId = system.records(ResourceSchema).create({ ...professional, scheduleId: schedule.id }).id!;
  system.records(ConfigSchema).create({ ...newConfig(), nome: "loja", portalSettings: { enabled: true } }, "loja");
});
afterAll(() => world.close());
// Gives the real clock back, so that no test starts on the day where the one before it stopped.
afterEach(() => void vi.useRealTimers());

/** One customer and his cards, at the desk and in the portal. */
class Holder {
  id = "";
  portal!: Context;

  constructor(name = "Nair") {
    // Holders mostly share one name, so the random address is what keeps their accounts apart.
    const contacts = [{ id: "1", email: `${Math.random()}@x.example` }];
    const person = system.records(PersonSchema).create({ name, status: "PERSON_STATUS_ACTIVE", contacts });
    this.id = person.id!;
    // Requests through this context come from the customer himself, those through `desk` from an
    // employee.
    this.portal = new Context(world.store, {
      orgId: "loja",
      customer: createAccount(system, person, { status: "active" }),
    });
  }
  /**
   * The clock belongs to the whole process, not to this holder: moving it for one moves it for
   * all. Only `Date` is faked, so real timers still fire and awaited calls can finish. Noon at
   * -03:00 is 15:00 UTC, which is the same calendar day in both.
   */
  on(day: Day): this {
    vi.useFakeTimers({ now: new Date(`${day}T12:00:00-03:00`), toFake: ["Date"] });
    return this;
  }
  /**
   * Answers the id of the order in the reply, which after a renewal is the new cycle's, or "" if
   * the reply has none.
   */
  desk(path: string, body: object = {}, verb = "POST") {
    return call<{ pedido: PedidoJson }>(world.as("loja.admin"), verb, `/pedidos${path}`, body).then(
      ({ pedido }) => pedido?.id ?? "",
    );
  }
  /**
   * An empty `plan` makes an order without services, which `hasPlan` keeps out of the card lists.
   * `more` is spread last and can therefore replace the services, as the discount example does.
   */
  make(plan = "P", contract: ContractJson = {}, more: PedidoJson = {}) {
    const servicos = plan ? [{ servicoId: plan, quantidade: 1 }] : [];
    return this.desk("", {
      pedido: { tipo: CARD, pessoa: { id: this.id, nome: "Nair" }, servicos, contract, ...more },
    });
  }
  async takeOut(serviceId = "P") {
    const body = { serviceId, termsAccepted: true };
    return (await call<{ contract: PortalContractJson }>(this.portal, "POST", "/portal/contracts", body)).contract.id!;
  }
  async renewHimself(id: string) {
    return (await call<{ contract: PortalContractJson }>(this.portal, "POST", `/portal/contracts/${id}/renew`)).contract
      .id!;
  }
  /**
   * With `useCurrentPrices` false the new cycle takes over the values of the old one.
   */
  renew = (id: string, useCurrentPrices = true) => this.desk(`/${id}/clone`, { useCurrentPrices });
  /**
   * The mask names just the fields that are given, so `change(id, { obs })` asks for a change of
   * `obs` alone.
   */
  change = (id: string, pedido: PedidoJson) =>
    this.desk(`/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } }, "PUT");
  /**
   * A refusal comes back as its text and a success as "done", so examples can compare both without
   * catching anything.
   */
  cancel = (id: string) => outcome(this.desk(`/${id}/cancel`, { reason: "Engano" }));
  /**
   * Writes a full payment straight into the order, without the desk's payment call. The amount is
   * read from the order inside the change, so a discount given before is respected. Answers the
   * id, so that calls can be nested.
   */
  pay(id: string): string {
    const payment = (order: PedidoJson) => ({
      ...{ id: String(Math.random()), situacao: "EFETIVADO", tipoPagamento: "PIX" },
      ...{ valorPago: order.valorTotal, valorLiquido: order.valorTotal },
    });
    const pagamentos = (order: PedidoJson) => [...(order.pagamentos ?? []), payment(order)];
    changeOrder(system, id, (order) => ({ ...order, pagamentos: pagamentos(order) }), { right: null });
    return id;
  }
  /**
   * Marks all payments as cancelled but leaves them in the list; a later `pay` adds a new one
   * behind them.
   */
  takeBack(id: string): string {
    const back = ({ pagamentos = [] }: PedidoJson) => pagamentos.map((one) => ({ ...one, situacao: "CANCELADO" }));
    changeOrder(system, id, (order) => ({ ...order, pagamentos: back(order) }), { right: null });
    return id;
  }
  /** "20/01/2027–20/01/2028", or what became of the card. */
  days(...ids: string[]): string {
    // Only a paid card shows a period with a dash; any other shows its `situacao`, such as
    // "CANCELADO". The random test relies on that dash to tell the two apart.
    const text = (id: string) => {
      const order = orders(system).get(id);
      const { begin, end } = daysOf(order)!;
      return isPaid(order) ? `${dayText(begin)}–${dayText(end)}` : order.situacao!;
    };
    return ids.map(text).join("; ");
  }
  /** Asks for an attendance at members' prices. */
  ask(day?: Day, time = "10:00") {
    const wish = { partnershipId: club, serviceIds: ["visit"], professionalId };
    // Without a day no slot is sent at all. With one, 10:00 at -03:00 goes out as 13:00 UTC.
    const slot = day && { resourceId, startTime: new Date(`${day}T${time}:00-03:00`).toISOString() };
    return outcome(call(this.portal, "POST", "/portal/authorizations", { ...wish, ...slot }));
  }
}

const price = (id: string) => orders(system).get(id).valorTotal;
/**
 * Made and paid on the same day, so without an earlier card of the plan it begins on `day`.
 */
const paidP = async (holder: Holder, day: Day, contract: ContractJson = {}) =>
  holder.pay(await holder.on(day).make("P", contract));

type Example = [what: string, run: (holder: Holder) => unknown, expected: unknown];

it.each<Example>([
  ["begins with its payment", (one) => paidP(one, "2027-03-10").then((id) => one.days(id)), "10/03/2027–10/03/2028"],
  [
    "begins with its payment, also weeks after it was made, at the desk or in the portal",
    async (one) => {
      const other = new Holder();
      const made = [await one.on("2027-01-04").make(), await other.takeOut()];
      // `on` runs before the arguments of `days` are worked out, so these payments already fall on
      // 20/02. Other examples rely on the same order.
      return one.on("2027-02-20").days(...made.map((id) => one.pay(id)));
    },
    "20/02/2027–20/02/2028; 20/02/2027–20/02/2028",
  ],
  [
    "has nothing to do with a card of another plan",
    async (one) => {
      // The first P runs until 28/07/2027, well past the day on which Q is paid. Q begins on
      // 10/03/2027 all the same.
      await paidP(one, "2026-07-28");
      await paidP(one, "2027-03-01");
      return one.days(one.pay(await one.on("2027-03-10").make("Q")));
    },
    "10/03/2027–10/03/2028",
  ],
  [
    "takes no days from an unpaid one, which follows it when it is paid after all",
    async (one) => {
      // The order of payment counts, not that of making: the second is paid first and takes
      // 30/12/2026 to 30/12/2027, so the first, paid on 15/01, has to start where that ends.
      const first = await one.on("2026-12-20").make();
      const second = await paidP(one, "2026-12-30");
      return one.days(second, one.on("2027-01-15").pay(first));
    },
    "30/12/2026–30/12/2027; 30/12/2027–30/12/2028",
  ],
  [
    "is none as long as it was only begun",
    async (one) => {
      // The planless order yields no card in the portal's list and no members' prices, and it does
      // not push back the card paid afterwards.
      await one.on("2027-06-15").make("");
      const { cards = [] } = await call<{ cards?: [] }>(one.portal, "POST", "/portal/cards/list");
      return [cards.length, await one.ask(), one.days(await paidP(one, "2027-06-15"))];
    },
    [0, expect.stringContaining("AGREEMENT_ACCESS"), "15/06/2027–15/06/2028"],
  ],
  [
    "is good for a whole year when it follows one that is long over, taken out anew or renewed",
    async (one) => {
      const other = new Holder();
      // Both cards ended on 30/04/2026. Eight months later the new period counts from its payment
      // on 30/12/2026, not from that old end.
      const [, ended] = [await paidP(one, "2025-04-30"), await paidP(other, "2025-04-30")];
      one.on("2026-12-30");
      return one.days(one.pay(await one.takeOut()), one.pay(await other.renewHimself(ended)));
    },
    "30/12/2026–30/12/2027; 30/12/2026–30/12/2027",
  ],
  [
    "goes on where the last one ends if it is paid in time, else from its payment, as often as it is renewed",
    async (one) => {
      const other = new Holder();
      // Both run until 20/01/2027. The renewal paid on 05/01 joins on there and the next one at
      // 20/01/2028, while the one paid on 25/01 is five days late and begins that day.
      const [first, late] = [await paidP(one, "2026-01-20"), await paidP(other, "2026-01-20")];
      one.on("2026-12-28");
      const [second, lateOne] = [await one.renewHimself(first), await other.renewHimself(late)];
      one.on("2027-01-05").pay(second);
      const third = one.pay(await one.renew(second));
      return one.on("2027-01-25").days(second, third, one.pay(lateOne));
    },
    "20/01/2027–20/01/2028; 20/01/2028–20/01/2029; 25/01/2027–25/01/2028",
  ],
  [
    "keeps its days when its payment is corrected, and gets those that it lay open",
    async (one) => {
      // Both payments are taken back on 10/03. One is replaced the same day and changes nothing;
      // the other is open for 30 days until 09/04, so its end moves from 30/01/2028 to 29/02/2028.
      const [same, later] = [await paidP(one, "2027-01-30"), await paidP(new Holder(), "2027-01-30")];
      one.on("2027-03-10").takeBack(same);
      one.takeBack(later);
      one.pay(same);
      // Whoever saves it meanwhile changes nothing of that.
      await one.on("2027-03-20").change(later, { obs: "Cartão trocado" });
      return one.on("2027-04-09").days(same, one.pay(later));
    },
    "30/01/2027–30/01/2028; 30/01/2027–29/02/2028",
  ],
  [
    "that has not begun begins no earlier than its corrected payment",
    async () => {
      // The renewal would begin on 20/01/2027 and loses its payment on 12/01, before that. Paid
      // again on 15/01 it keeps its start; paid on 25/01 it begins then and lasts one year,
      // without extra days for the gap.
      const run = async (again: Day) => {
        const holder = new Holder();
        const next = await holder.renew(await paidP(holder, "2026-01-20"));
        holder.on("2027-01-05").pay(next);
        holder.on("2027-01-12").takeBack(next);
        return holder.on(again).days(holder.pay(next));
      };
      return [await run("2027-01-15"), await run("2027-01-25")];
    },
    ["20/01/2027–20/01/2028", "25/01/2027–25/01/2028"],
  ],
  [
    "is renewed without its discount, unless the desk takes the values of the cycle",
    async () => {
      const prices = async (more: PedidoJson) => {
        // Uses a fresh holder for each way of renewing, since the three results must each come
        // from a first renewal of an equal card.
        const renewed = async (next: (holder: Holder, id: string) => Promise<string>) => {
          const holder = new Holder();
          const card = holder.pay(await holder.on("2027-01-20").make("P", {}, more));
          return price(await next(holder.on("2028-01-10"), card));
        };
        // In order: the desk at current prices, the holder in the portal, the desk with the old
        // cycle's values. A discount of 80 on 180 thus gives 180, 180 and 100.
        return [
          await renewed((holder, id) => holder.renew(id)),
          await renewed((holder, id) => holder.renewHimself(id)),
          await renewed((holder, id) => holder.renew(id, false)),
        ];
      };
      const line = { servicoId: "P", quantidade: 1 };
      return [
        await prices({ descontoValor: 80 }),
        await prices({ servicos: [{ ...line, descontoValor: 80 }] }),
        // A lasting price is typed as such.
        await prices({ servicos: [{ ...line, valorUnitario: 150, precoManual: true }] }),
      ];
    },
    [
      [180, 180, 100],
      [180, 180, 100],
      [180, 150, 150],
    ],
  ],
  [
    "is not cancelled while a paid renewal waits for its end, which stays once it has begun",
    async () => {
      const run = async (day: Day) => {
        const holder = new Holder();
        const card = await paidP(holder, "2026-12-30");
        const next = holder.pay(await holder.on("2027-12-20").renew(card));
        const { numero } = orders(system).get(next);
        // The card's number differs from run to run, so it is cut out of the message before
        // comparing.
        const told = [await holder.on(day).cancel(card)].map((text) => text.replace(` ${numero}.`, " …"));
        return { holder, card, next, told };
      };
      // On 27/12/2027 the paid renewal still waits for 30/12, so the card can't go before it. By
      // 01/02/2028 the renewal is running, and the old card can be cancelled without touching it.
      const early = await run("2027-12-27");
      const before = early.holder.days(early.card, early.next);
      // The order matters: the renewal has to be cancelled first, which then frees the card.
      const undone = [await early.holder.cancel(early.next), await early.holder.cancel(early.card)];
      const late = await run("2028-02-01");
      return [early.told, before, undone, late.told, late.holder.days(late.card, late.next)];
    },
    [
      [expect.stringContaining("A carteirinha já está paga também até 30/12/2028. Cancele antes a Carteirinha nº …")],
      "30/12/2026–30/12/2027; 30/12/2027–30/12/2028",
      ["done", "done"],
      ["done"],
      "CANCELADO; 30/12/2027–30/12/2028",
    ],
  ],
  [
    "takes an unpaid renewal along when it is cancelled",
    async (one) => {
      const card = await paidP(one, "2026-12-30");
      const next = await one.on("2027-12-20").renew(card);
      return [await one.cancel(card), one.days(card, next)];
    },
    ["done", "CANCELADO; CANCELADO"],
  ],
  [
    "ends on the day that somebody has typed, and is followed by a whole year",
    async (one) => {
      // The typed day shortens only this cycle, to 01/04–31/12/2027. The renewal starts at that
      // end and has its full twelve months again.
      const typed = { endTyped: true, recurrenceDueDate: startOf("2027-12-31") };
      const card = await one.on("2027-03-10").make("P", typed);
      one.on("2027-04-01").pay(card);
      return one.days(card, one.pay(await one.renew(card)));
    },
    "01/04/2027–31/12/2027; 31/12/2027–31/12/2028",
  ],
  [
    "follows the rule again once the typed day is emptied, whatever a page proposes",
    async (one) => {
      const card = await one.on("2027-03-10").make("P", { endTyped: true, recurrenceDueDate: startOf("2027-12-31") });
      const { contract } = orders(system).get(card);
      // The old due date is still sent along in `contract`. With `endTyped` false it must not
      // count, so the end is 10/03/2028 and not 31/12/2027.
      await one.change(card, { contract: { ...contract, endTyped: false } });
      return one.days(one.pay(card));
    },
    "10/03/2027–10/03/2028",
  ],
  [
    "of one month keeps to its month's last days",
    async (one) => {
      // February 2027 has 28 days, so the period from 31/01 ends on 28/02. Later cycles count from
      // the 28th and do not return to the 31st.
      const first = await paidP(one, "2027-01-31", { recurrenceType: "MONTHLY", recurrenceIncrement: 1 });
      const second = one.on("2027-02-10").pay(await one.renew(first));
      return one.days(first, second, one.on("2027-03-10").pay(await one.renew(second)));
    },
    "31/01/2027–28/02/2027; 28/02/2027–28/03/2027; 28/03/2027–28/04/2027",
  ],
  [
    "that gets another plan goes on from no other",
    async (one) => {
      const next = await one.renew(await paidP(one, "2027-01-20"));
      const { servicos } = orders(system).get(next);
      // Q is added before P is removed, so the card has a plan at every moment. As a Q card it no
      // longer waits for P's end in 2028 but begins with its payment.
      await one.desk(`/${next}/servicos`, { service: { servicoId: "Q", quantidade: 1 } });
      await one.desk(`/${next}/servicos/${servicos![0]!.id}`, {}, "DELETE");
      return one.days(one.pay(next));
    },
    "20/01/2027–20/01/2028",
  ],
  [
    "goes over to the right person with its days, number and renewal",
    async (one) => {
      const right = new Holder("Cleo");
      const card = await paidP(one, "2027-01-20");
      const next = await one.renew(card);
      const { number } = orders(system).get(card).contract!;
      // Only the first card is changed, but its unpaid renewal has to move to the new person as
      // well, and both keep the number they share.
      await one.on("2027-03-10").change(card, { pessoa: { id: right.id, nome: "Cleo" } });
      const [now, renewal] = [card, next].map((id) => orders(system).get(id));
      return [
        one.days(card),
        [now, renewal].every((order) => order!.pessoa?.id === right.id && order!.contract!.number === number),
      ];
    },
    ["20/01/2027–20/01/2028", true],
  ],
  [
    "gives members' prices for its own days alone",
    async (one) => {
      const card = await paidP(one, "2026-01-20");
      // The card's last day, 20/01/2027, still counts; 10/03 is refused until the renewal is paid,
      // although the wish itself is the same.
      const asked = [await one.on("2026-12-30").ask("2027-01-20"), await one.ask("2027-03-10")];
      one.pay(await one.renewHimself(card));
      return [...asked, await one.ask("2027-01-20", "11:00"), await one.ask("2027-03-10")];
    },
    [
      "done",
      expect.stringContaining("A sua carteirinha vale até 20/01/2027. Renove-a antes, ou escolha outro dia."),
      "done",
      "done",
    ],
  ],
])("a card %s", async (_what, run, expected) => expect(await run(new Holder())).toEqual(expected));

it("the desk hears who has no valid card before he gets members' prices", async () => {
  const one = new Holder();
  const body = { partnershipId: club, personId: one.id };
  const warning = async () =>
    (await call<{ warning?: string }>(world.as("loja.admin"), "POST", "/convenios/acesso", body)).warning;
  // Three states are heard in turn: made but unpaid, paid, and then over since 20/01/2027 with a
  // renewal that is still unpaid.
  const heard = [await one.on("2026-01-20").make().then(warning)];
  const [card] = orders(system).list({ match: { "pessoa.id": one.id } }) as [PedidoJson];
  one.pay(card.id!);
  heard.push(await warning(), await one.on("2027-02-10").renew(card.id!).then(warning));
  expect(heard).toEqual(["A contratação deste convênio ainda não foi paga.", "", expect.stringContaining("ainda não")]);
});

it("the desk hears who has stopped paying his card's instalments", async () => {
  const methods = system.records(PaymentMethodSchema);
  methods.create({ nome: "Fiado", tipoPagamento: "CREDIARIO", lancarContasReceber: true }, "credit");
  const one = new Holder().on("2026-01-20");
  const card = await one.make();
  // Goes through the desk's payment call, unlike `pay`, because this payment method is one that
  // enters receivables.
  await one.desk(`/${card}/payments`, { payments: [{ id: "1", formaPagamentoId: "credit", valorPago: 180 }] });
  const body = { partnershipId: club, personId: one.id };
  const heard = () => call<{ warning?: string }>(world.as("loja.admin"), "POST", "/convenios/acesso", body);
  // What he has paid on its day the bank tells a day or two later.
  const told = [];
  // Silent on the day itself and two days later, and a warning only once instalments have been
  // overdue for longer.
  for (const day of ["2026-01-20", "2026-01-22", "2026-06-10"] as const) {
    one.on(day);
    told.push((await heard()).warning);
  }
  expect(told).toEqual(["", "", "Há parcelas vencidas deste convênio."]);
});

it("whose card was paid on paper, and is entered with a discount for all of it, is a member as long as that stands", async () => {
  const one = new Holder();
  const card = await one.on("2027-03-10").make("P", { endTyped: true, recurrenceDueDate: startOf("2027-12-10") });
  // Membership shows as a stored contact row of the partnership, so this checks the record and not
  // a computed answer.
  const isMember = () => system.records(PartnershipContactSchema).exists({ match: { personId: one.id } });
  const seen = [isMember()];
  // A discount of 180 covers the whole price and makes him a member without any payment; back at 0
  // the price is open again and the row has to go.
  for (const descontoValor of [180, 0]) {
    await one.change(card, { descontoValor });
    seen.push(isMember());
  }
  expect(seen).toEqual([false, true, false]);
});

it("commands for contracts neither pause, reprice nor pay back a card", async () => {
  const one = new Holder();
  const card = await paidP(one, "2027-03-10");
  // The card is paid and running, so each command is refused because of what the document is, not
  // because of its state.
  for (const [path, body] of [
    ["contract-status", { status: "CONTRACT_STATUS_SUSPENDED", reason: "Viagem" }],
    ["due-date", { dueDate: startOf("2027-04-10") }],
    ["contract-services", { services: [{ servicoId: "P", quantidade: 1, valorUnitario: 300 }] }],
    ["contract-balance", {}],
  ] as const)
    expect(await outcome(one.desk(`/${card}/${path}`, body))).toContain("não é um contrato");
});

it("a photo that is sent or judged reaches the renewal too, unless that has a newer one", async () => {
  const one = new Holder();
  const card = await paidP(one, "2027-01-20");
  const next = await one.on("2028-01-10").renew(card);
  const photo = (id: string) => orders(system).get(id).files?.at(-1);
  const send = async (id: string, fileName: string) => {
    // Photos are compared by `createdAt`, and equal dates mark a copy. The second between them
    // keeps two uploads from looking like one.
    vi.advanceTimersByTime(1000);
    const base64Content = Buffer.from("89504e470d0a1a0a00000000", "hex").toString("base64");
    await one.desk(`/${id}/files`, { files: [{ path: "carteirinhas", fileName, base64Content }] });
  };
  // Judges the newest photo of the old card; whatever the renewal shows must have been passed on.
  const judge = (note: string) =>
    one.desk(`/${card}/files/approval`, { fileId: photo(card)!.id, status: "FILE_APPROVAL_STATUS_REJECTED", note });
  await send(card, "first.png");
  await judge("Muito escura");
  expect(photo(next)).toMatchObject({ fileName: "first.png", approvalNote: "Muito escura" });
  // The verdict has updated the copy instead of adding a second one, and the copy has an id of its
  // own.
  expect([orders(system).get(next).files!.length, photo(next)!.id === photo(card)!.id]).toEqual([1, false]);
  await send(next, "newer.png");
  // The renewal now has a newer photo, so the verdict on the old card's photo stops there.
  await judge("Borrada");
  expect([photo(next)!.fileName, photo(next)!.approvalNote]).toEqual(["newer.png", undefined]);
});

/** What people do with the cards of one holder; `place` says with which of them. */
const step = fc.record({
  days: fc.nat(200),
  place: fc.nat(20),
  name: fc.constantFrom("make", "makeOther", "pay", "pay", "pay", "renew", "renew", "takeBack", "cancel", "begin"),
});

// Checks rules instead of fixed dates: after every step the other paid cards must have kept their
// days, and at the end the periods of one plan must not overlap. Payments and renewals are drawn
// more often than other steps, so that chains of cycles come about.
it("whatever is done in whatever order, each paid card has its whole period, and none is paid for the same days", async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 4, maxLength: 14 }), async (steps) => {
      const one = new Holder();
      const [cards, corrected] = [[] as string[], new Set<string>()];
      let day: Day = "2027-01-04";
      for (const { days, place, name } of steps) {
        // Time stands still or goes forward by up to 200 days, but does not go back.
        one.on((day = addDays(day, days)));
        // The remainder picks one of the existing cards: 7 with three cards is index 1. With no
        // cards yet the index is NaN, which gives "" and lets the steps that need a card do
        // nothing.
        const id = cards[place % cards.length] ?? "";
        const order = id ? orders(system).get(id) : undefined;
        const isOpen = order?.situacao === "PENDENTE";
        // Taken before the step, so a card made in this step is not compared.
        const before = new Map(cards.map((card) => [card, one.days(card)]));
        if (name === "make") cards.push(await one.make());
        if (name === "makeOther") cards.push(await one.make("Q"));
        if (name === "begin") await one.make("");
        // A card that already has a next cycle is left out, since renewing it again would answer
        // that same cycle and put its id in the list twice.
        if (order && name === "renew" && !order.contract!.recurrenceCreatedId && isPaid(order))
          cards.push(await one.renew(id));
        if (isOpen && name === "pay") {
          one.pay(id);
          const { begin, end } = daysOf(orders(system).get(id))!;
          const isCorrected = corrected.has(id);
          // A corrected card may have been given extra days and so last longer than twelve months.
          if (!isCorrected) {
            expect(end).toBe(addMonths(begin, 12));
            // Nobody pays for days that are over, or leaves a gap behind what he has.
            const ends = cards.flatMap((card) => (daysOf(orders(system).get(card))!.end === begin ? card : []));
            expect(begin === day || ends.length > 0).toBe(true);
          }
          // The card just paid is the one whose text may change in this step.
          before.delete(id);
        }
        // A card that loses its payment here or is cancelled below shows no dash any more, so the
        // comparison passes over it.
        if (order?.situacao === "FECHADO" && name === "takeBack") corrected.add(one.takeBack(id));
        if (order && name === "cancel") await one.cancel(id);
        // What others do leaves a paid card its days.
        for (const [card, known] of before) if (one.days(card).includes("–")) expect(one.days(card)).toBe(known);
      }
      for (const plan of ["P", "Q"]) {
        const own = cards
          .map((id) => orders(system).get(id))
          .filter(({ servicos }) => servicos![0]!.servicoId === plan);
        const paid = own.filter((card) => isPaid(card) && !corrected.has(card.id!)).map((card) => daysOf(card)!);
        // Days are written year first, so sorting them as text sorts them by date.
        const sorted = paid.toSorted((a, b) => a.begin.localeCompare(b.begin));
        // A period may begin on the very day the one before it ends, but not earlier. The last
        // card has no successor and is compared with its own end, which holds by itself.
        for (const [index, { end }] of sorted.entries()) expect((sorted[index + 1]?.begin ?? end) >= end).toBe(true);
      }
    }),
    { numRuns: 60 },
  );
});
