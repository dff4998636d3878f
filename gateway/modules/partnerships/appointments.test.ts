/*
 * Tests how appointments and authorizations keep in step when days are moved, cancelled, paid or
 * given to another professional, and what customers and staff hear of it. The examples of the
 * table each start from a fresh `Clinic` with its weekly series booked; the later tests arrange
 * their own. All clinics live in one company and one store, so each has its own people, agreement
 * and schedule, and results are mostly read by schedule or mail address. A faked date sets the
 * time: documents are made first, then the clock moves on, then the agenda changes.
 */
import "../../core/zone.ts";
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import type { DayOfWeekJson } from "#schema/agenda/common/common_pb.js";
import type { EventJson } from "#schema/agenda/event/event_pb.js";
import { ResourceSchema, type ResourceJson } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import type { ListSlotsResponseJson, PortalAppointmentJson, PortalOrderJson } from "#schema/portal/portal_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import { wallOf } from "../../../src/modules/agenda/shared/zones.ts";
import { Context } from "../../core/context.ts";
import { inboxOf } from "../../core/notifications.ts";
import { mailsTo } from "../../core/outbox.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";
import { remindCustomers, tellChanges } from "../agenda/reminders.rules.ts";
import { weekdays } from "../agenda/shared/hours.ts";
import { changeOrder, orders } from "../orders/shared/orders.ts";
import { createAccount } from "../portal/accounts.ts";

let world: TestCompanies;
/**
 * Writes test data straight into the store and reads results from it, whereas `Clinic.call` goes
 * through the routes as a signed-in administrator.
 */
let system: Context;

// Runs once for all tests. The service costs 150 on its own, which differs from the agreed prices,
// so a total shows whether the agreement was applied.
beforeAll(async () => {
  world = await makeWholeCompanies([{ id: "loja", name: "Loja", identification: "loja" }]);
  system = new Context(world.store, { orgId: "loja" });
  system.records(ServicoSchema).create({ nome: "Sessão", valorUnitario: 150 }, "session");
  system.records(ConfigSchema).create({ ...newConfig(), nome: "loja", portalSettings: { enabled: true } }, "loja");
});
afterAll(() => world.close());
// Without this, the date set by one test would still hold in the next.
afterEach(() => void vi.useRealTimers());

/** "2027-01-13" at 10:00, as people there read it. */
const at = (day: string, time = "10:00") => new Date(`2027-${day}T${time}:00-03:00`).toISOString();
/**
 * Drops the year: the session of 13 January 2027 reads "01-13 10:00".
 */
const shown = ({ startTime }: EventJson) => {
  const { day, time } = wallOf(startTime!);
  return `${day.slice(5)} ${time}`;
};

/** Nair comes to Bruno on Wednesdays at 10:00, from 6 January 2027. He costs 90.00 with a share of 40.00, Elaine 100.00 with 45.00. */
class Clinic {
  /**
   * These two stand above `bruno` because fields are initialised from top to bottom, and
   * `professional` already fills both through the getters. Declared further down, they could be
   * reset to undefined, and a second agreement would be created.
   */
  private partnershipId?: string;
  private scheduleId?: string;
  bruno = this.professional("Bruno", 90, 40);
  elaine = this.professional("Elaine", 100, 45);
  nair = this.person("Nair");
  /**
   * Set by `begin` alone. Tests that skip it have to pass an id to `replace` and `cancel`, whose
   * default is this series.
   */
  series!: EventJson;

  /**
   * Created at first use and then kept, so that both professionals join the same agreement.
   */
  get agreement(): string {
    this.partnershipId ??= system.records(PartnershipSchema).create({ name: "Clínica" }).id!;
    return this.partnershipId;
  }
  get schedule(): string {
    // Monday to Friday. 6 January 2027 is a Wednesday, so the weekly series falls on open days.
    const availability = ["MONDAY", "TUESDAY", "WEDNESDAY", "THURSDAY", "FRIDAY"].map((day) => ({
      dayOfWeek: `DAY_OF_WEEK_${day}` as DayOfWeekJson,
      ...{ startTime: "08:00", endTime: "18:00", active: true },
    }));
    // The interval of 30 is why the portal offers 08:00 and 08:30 further below.
    const config = { defaultEventDuration: 60, slotInterval: 30, allowOverlap: true };
    this.scheduleId ??= system
      .records(ScheduleSchema)
      .create({ name: "Clínica", active: true, availability, config }).id!;
    return this.scheduleId;
  }
  person(name: string) {
    // The random part keeps the mails of one clinic apart from those of another, since all share
    // one outbox. Counting mails by address would go wrong otherwise.
    const email = `${name}${Math.random()}@x.example`.toLowerCase();
    const contacts = [{ id: "1", email }];
    // The address is returned beside the record, which has it only inside `contacts`.
    return {
      ...system.records(PersonSchema).create({ name, status: "PERSON_STATUS_ACTIVE", contacts }),
      email,
    };
  }
  professional(name: string, amount: number, commission: number) {
    const { id: personId } = this.person(name);
    const row = { partnershipId: this.agreement, serviceId: "session", serviceName: "Sessão" };
    const services = system.records(PartnershipServiceSchema);
    // Runs for each professional, but the agreement needs the service once. Its 95 differs from
    // Bruno's 90 and Elaine's 100, so a total tells whose price was used.
    if (!services.exists({ match: { partnershipId: this.agreement } })) services.create({ ...row, amount: 95 });
    const prices = [{ serviceId: "session", serviceName: "Sessão", amount, commission }];
    system
      .records(PartnershipProfessionalSchema)
      .create({ partnershipId: this.agreement, personId, personName: name, prices });
    // The resource carries the `personId`, the link by which a change in the agenda finds the
    // professional of an authorization.
    return { personId, name, resourceId: this.resource({ name, type: "RESOURCE_TYPE_PROFESSIONAL", personId }) };
  }
  resource(resource: ResourceJson): string {
    return system.records(ResourceSchema).create({ ...resource, scheduleId: this.schedule }).id!;
  }
  on(day: string): this {
    // Only `Date` is faked; timers run as usual, so awaited calls are not held up. At noon the
    // 10:00 session of that day is already over.
    vi.useFakeTimers({ now: new Date(at(day, "12:00")), toFake: ["Date"] });
    return this;
  }
  call<T>(verb: string, path: string, body: object = {}) {
    return world.call<T>(world.as("loja.admin"), verb, path, body);
  }
  /**
   * Books on 4 January, two days before the first session. `more` is spread last and can replace
   * any field of the event.
   */
  async begin(more: EventJson = {}): Promise<this> {
    this.on("01-04");
    const event: EventJson = {
      ...{ title: "Sessão · Nair", startTime: at("01-06"), scheduleId: this.schedule, recurrenceRule: "FREQ=WEEKLY" },
      resources: [{ resourceId: this.bruno.resourceId }],
      ...{ customerId: this.nair.id, customerName: "Nair", customerEmail: this.nair.email },
      ...more,
    };
    // This id stands for the whole series; the single days have ids of their own, which `days` and
    // `day` return.
    this.series = (await this.call<{ event: EventJson }>("POST", "/agenda/events", { event })).event;
    // What is put right at once was a slip.
    vi.setSystemTime(Date.now() + 20 * 60_000);
    return this;
  }
  /**
   * Reads the series as its single days, through the same route as the agenda. The period runs
   * from midnight to midnight, so ("01-27", "01-28") covers one day. Cancelled days are left out.
   */
  async days(from = "01-01", to = "03-01"): Promise<EventJson[]> {
    const period = { startTime: at(from, "00:00"), endTime: at(to, "00:00"), scheduleIds: [this.schedule] };
    const { eventList = [] } = await this.call<{ eventList?: EventJson[] }>("POST", "/agenda/events/list", period);
    return eventList.filter(({ status }) => status !== "EVENT_STATUS_CANCELLED");
  }
  /**
   * Takes the first day listed from that date on. It is the day meant only if there is still an
   * appointment on it; otherwise a later one comes back.
   */
  day = async (day: string) => (await this.days(day, "03-01"))[0]!.id!;
  /** An authorization for that day, paid or open. */
  async authorize(day: string, isPaid = false, more: PedidoJson = {}): Promise<string> {
    // `more` replaces whole fields: another `partnership` is not merged with this one. The day is
    // looked up even if `more` names another appointment, so there must be one from that date on.
    const partnership = { partnershipId: this.agreement, professionalId: this.bruno.personId, professionalName: "x" };
    const { pedido } = await this.call<{ pedido: PedidoJson }>("POST", "/pedidos", {
      pedido: {
        tipo: "TIPO_AUTHORIZATION",
        ...{ pessoa: { id: this.nair.id, nome: "Nair" }, agendaEventId: await this.day(day), partnership },
        servicos: [{ servicoId: "session", quantidade: 1 }],
        ...more,
      },
    });
    // Covers the full total, and is written past the routes with the system's context, so no
    // rights or payment steps come into play.
    const payment = { id: String(Math.random()), situacao: "EFETIVADO", tipoPagamento: "PIX" };
    const paid = { ...payment, valorPago: pedido.valorTotal, valorLiquido: pedido.valorTotal };
    if (isPaid) changeOrder(system, pedido.id!, (order) => ({ ...order, pagamentos: [paid] }), { right: null });
    return pedido.id!;
  }
  /**
   * The mask is made from the keys given, so only those fields change and the rest of the
   * appointment stays.
   */
  change = (id: string, event: EventJson) =>
    this.call<{ event?: EventJson }>("PUT", `/agenda/events/${id}`, {
      event,
      updateMask: { paths: Object.keys(event) },
    });
  /**
   * Without an id Elaine takes over the series; with the id of a day, that day alone.
   */
  replace = (id = this.series.id!) => this.change(id, { resources: [{ resourceId: this.elaine.resourceId }] });
  /**
   * Gives "done" or the text of the refusal, so that both can be compared as values. `cancelPaid`
   * agrees to end paid days too.
   */
  cancel = (id = this.series.id!, cancelPaid = false) =>
    outcome(this.call("POST", `/agenda/events/${id}/cancel`, { reason: "Mudou", cancelPaid }));
  /** Price and share, or what became of it. */
  terms(...ids: string[]): string {
    // The total and the share of the first service, as in "90, 40". Cancelled orders give one
    // word, since their amounts no longer matter here.
    const text = ({ situacao, valorTotal, servicos }: PedidoJson) =>
      situacao === "CANCELADO" ? "cancelled" : `${valorTotal}, ${servicos![0]!.repasseValor}`;
    return ids.map((id) => text(orders(system).get(id))).join("; ");
  }
  async when(...ids: string[]): Promise<string> {
    // Follows the id that the order has now, not the one it was made with, because a day can get
    // another id when its series changes.
    const read = async (id: string) => {
      const path = `/agenda/events/${orders(system).get(id).agendaEventId}`;
      return shown((await this.call<{ event: EventJson }>("GET", path)).event);
    };
    return (await Promise.all(ids.map(read))).join("; ");
  }
  /**
   * Runs by hand the jobs that send notices and reminders, five minutes later. The result holds
   * all subjects sent to the address so far, not just the new ones.
   */
  async told(email = this.nair.email): Promise<string[]> {
    const staff = world.as("loja.admin");
    vi.setSystemTime(Date.now() + 5 * 60_000);
    await tellChanges(staff);
    await remindCustomers(staff);
    return mailsTo(world.store, email).map(({ subject }) => subject);
  }
}

/**
 * `expected` is compared with `toEqual`, so it may contain matchers such as
 * `expect.stringContaining`.
 */
type Example = [what: string, run: (clinic: Clinic) => Promise<unknown>, expected: unknown];

it.each<Example>([
  [
    "another professional from next week on leaves past days to who served, and moves along with the coming ones",
    async (clinic) => {
      // Both days are over by 14 January, when Elaine takes over, so price and share remain
      // Bruno's.
      const past = [await clinic.authorize("01-06", true), await clinic.authorize("01-13", true)];
      // One open and one paid: the first takes Elaine's price and share (100, 45), the second
      // keeps the 90 that were paid and changes only the share (90, 45).
      const coming = [await clinic.authorize("01-27"), await clinic.authorize("02-03", true)];
      await clinic.on("01-14").replace();
      const terms = clinic.terms(...past, ...coming);
      // From Wednesday at 10:00 to Thursday at 11:00, given for the third week. The coming days
      // move by the same step, 27 to 28 January and 3 to 4 February, while those of 6 and 13
      // January stay.
      const moved = { startTime: at("01-21", "11:00"), endTime: at("01-21", "12:00") };
      await clinic.change(clinic.series.id!, moved);
      // The terms are read again, as a new time must not change any price.
      return [terms, await clinic.when(...past, ...coming), clinic.terms(...past, ...coming) === terms];
    },
    ["90, 40; 90, 40; 100, 45; 90, 45", "01-06 10:00; 01-13 10:00; 01-28 11:00; 02-04 11:00", true],
  ],
  [
    "one day alone changes what hangs on it, also when it is over",
    async (clinic) => {
      // Paid and over, open and to come, and one that nobody touches, to show that a change to one
      // day does not spread.
      const [served, next, last] = [
        await clinic.authorize("01-13", true),
        await clinic.authorize("01-27"),
        await clinic.authorize("02-03", true),
      ];
      clinic.on("01-14");
      // The day before is already over. Correcting who served moves the share to Elaine (45) but
      // leaves the 90 that were paid.
      await clinic.replace(await clinic.day("01-13"));
      await clinic.replace(await clinic.day("01-27"));
      return clinic.terms(served, next, last);
    },
    "90, 45; 100, 45; 90, 40",
  ],
  [
    "an authorization takes another professional for its own day, whatever she does on others",
    async (clinic) => {
      const id = await clinic.authorize("02-17");
      // Elaine is taken on another Wednesday at the same hour. Handing her the whole series would
      // clash there; handing her 17 February alone does not.
      const busy = { title: "Outra", startTime: at("01-20"), scheduleId: clinic.schedule };
      await clinic.call("POST", "/agenda/events", {
        event: { ...busy, resources: [{ resourceId: clinic.elaine.resourceId }] },
      });
      // The mask names `partnership` as a whole, so its other fields are sent along.
      const partnership = { ...orders(system).get(id).partnership, professionalId: clinic.elaine.personId };
      await clinic.call("PUT", `/pedidos/${id}`, {
        pedido: { partnership },
        updateMask: { paths: ["partnership"] },
      });
      // Elaine's other appointment is in the same schedule and would otherwise be listed as hers
      // too.
      const own = (await clinic.days()).filter(({ title }) => title !== "Outra");
      return own.flatMap((day) => (day.resources![0]!.resourceName === "Elaine" ? shown(day) : []));
    },
    ["02-17 10:00"],
  ],
  [
    "a deleted series leaves what is owed for past days, and cancels what was asked for coming ones",
    async (clinic) => {
      // None of the three is paid. The first two are over on the 14th and still owed, so only that
      // of 27 January is cancelled.
      const ids = [await clinic.authorize("01-06"), await clinic.authorize("01-13"), await clinic.authorize("01-27")];
      await clinic.on("01-14").call("DELETE", `/agenda/events/${clinic.series.id}`);
      return [clinic.terms(...ids), (await clinic.days()).map(shown)];
    },
    ["90, 40; 90, 40; cancelled", ["01-06 10:00", "01-13 10:00"]],
  ],
  [
    "a single day that is deleted once it is over stays owed, or paid; one to come ends with it",
    async (clinic) => {
      const ids = [
        await clinic.authorize("01-06"),
        await clinic.authorize("01-13", true),
        await clinic.authorize("01-27"),
      ];
      clinic.on("01-14");
      // The paid day of 13 January goes without a question about its money, because the session
      // took place; only a day to come takes its authorization with it.
      for (const day of ["01-06", "01-13", "01-27"])
        await clinic.call("DELETE", `/agenda/events/${await clinic.day(day)}`);
      return clinic.terms(...ids);
    },
    "90, 40; 90, 40; cancelled",
  ],
  [
    "paid days of a cancelled series are asked for in one sum, also those that were moved alone, and their money goes back",
    async (clinic) => {
      const ids = [await clinic.authorize("01-27", true), await clinic.authorize("02-03", true)];
      // The new hour applies to this day alone and sets it apart from its series. Cancelling the
      // series must find it all the same.
      await clinic.on("01-14").change(await clinic.day("01-27"), {
        ...{ startTime: at("01-27", "15:00"), endTime: at("01-27", "16:00") },
      });
      // The refusal names 180.00, twice 90, and must leave everything as it was: the terms, and
      // the four days of 20 and 27 January, 3 and 10 February.
      const asked = [await clinic.cancel(), clinic.terms(...ids), (await clinic.days("01-15", "02-15")).length];
      const done = await clinic.cancel(clinic.series.id, true);
      // Each order has one payment, so two cancelled ones show that the money of both went back.
      const back = ids.flatMap((id) =>
        orders(system)
          .get(id)
          .pagamentos!.map(({ situacao }) => situacao),
      );
      return [...asked, done, clinic.terms(...ids), back, (await clinic.days("01-15", "02-15")).length];
    },
    [
      expect.stringMatching(/^EVENT_PAID: R\$\s180,00 estão pagos por estes compromissos/),
      ...["90, 40; 90, 40", 4, "done", "cancelled; cancelled", ["CANCELADO", "CANCELADO"], 0],
    ],
  ],
  [
    "days that fall out by another rhythm count as deleted",
    async (clinic) => {
      const [open, paid] = [await clinic.authorize("01-27"), await clinic.authorize("02-10", true)];
      clinic.on("01-14");
      // Every other week from 6 January leaves 20 January, 3 and 17 February. 27 January and 10
      // February fall out, and with them the two authorized days.
      const everyOther = () => outcome(clinic.change(clinic.series.id!, { recurrenceRule: "FREQ=WEEKLY;INTERVAL=2" }));
      const refused = await everyOther();
      // Once the paid order is cancelled, nothing paid hangs on the days that fall out, and the
      // same change goes through.
      await clinic.call("POST", `/pedidos/${paid}/cancel`, { reason: "Mudou" });
      return [refused, await everyOther(), clinic.terms(open), (await clinic.days("01-15", "02-20")).map(shown)];
    },
    [
      expect.stringMatching(/^EVENT_PAID: R\$\s90,00 estão pagos por este compromisso/),
      ...["done", "cancelled", ["01-20 10:00", "02-03 10:00", "02-17 10:00"]],
    ],
  ],
  [
    "another payer changes nothing in the agenda, and another person who is served takes the day",
    async (clinic) => {
      const [carlos, cleo] = [clinic.person("Carlos"), clinic.person("Cleo")];
      const partnership = { partnershipId: clinic.agreement, professionalId: clinic.bruno.personId };
      const id = await clinic.authorize("01-27");
      const put = (pedido: PedidoJson) =>
        clinic.call("PUT", `/pedidos/${id}`, { pedido, updateMask: { paths: Object.keys(pedido) } });
      const customer = async () => (await clinic.days("01-27", "01-28"))[0]!.customerName;
      // Carlos pays, but Nair is now the dependant and still the one served, so the day stays hers
      // and no mail is sent.
      await put({
        pessoa: { id: carlos.id, nome: "Carlos" },
        partnership: { ...partnership, dependentId: clinic.nair.id, dependentName: "Nair" },
      });
      const first = [await customer(), (await clinic.told()).length];
      // An empty `dependentId` means that the customer himself is served, which is now Cleo. The
      // one mail counted goes to Nair's address, as she has lost the day.
      await put({ pessoa: { id: cleo.id, nome: "Cleo" }, partnership: { ...partnership, dependentId: "" } });
      return [...first, await customer(), (await clinic.told()).length];
    },
    ["Nair", 0, "Cleo", 1],
  ],
  [
    "an agreed price that rises later leaves authorizations that are there, and holds for their copies",
    async (clinic) => {
      const id = await clinic.authorize("01-27");
      const rows = system.records(PartnershipProfessionalSchema);
      const row = rows.first({ match: { partnershipId: clinic.agreement, personId: clinic.bruno.personId } })!;
      // Changed directly in the agreement. The order that exists keeps its 90 and 40; its copy
      // takes the terms of now, 95 and 42.
      rows.update(row.id!, { ...row, prices: [{ ...row.prices![0], amount: 95, commission: 42 }] });
      const { pedido } = await clinic.call<{ pedido: PedidoJson }>("POST", `/pedidos/${id}/clone`);
      return clinic.terms(id, pedido.id!);
    },
    "90, 40; 95, 42",
  ],
  [
    "authorizations for a day are not merged, or its payment would be forgotten with it; nor those of two professionals, who get their shares",
    async (clinic) => {
      const elaine = { partnershipId: clinic.agreement, professionalId: clinic.elaine.personId };
      // Takes the appointment off again, since only authorizations without one can be merged.
      const free = { agendaEventId: "" };
      const [booked, first, others, second] = [
        await clinic.authorize("01-27"),
        await clinic.authorize("01-27", false, free),
        await clinic.authorize("01-27", false, { ...free, partnership: elaine }),
        await clinic.authorize("01-27", false, free),
      ];
      const merge = (...ids: string[]) =>
        outcome(clinic.call("POST", "/pedidos/mescla", { tipo: "TIPO_AUTHORIZATION", ids }));
      // The merge that succeeds comes last, because `first` has to be there unchanged for the two
      // refusals before it.
      return [await merge(first, booked), await merge(first, others), await merge(first, second)];
    },
    [expect.stringContaining("sem horário marcado"), expect.stringContaining("mesmo convênio"), "done"],
  ],
  [
    "a customer is not deleted while he has times to come, and whoever switches him off hears of them",
    async (clinic) => {
      const { id = "" } = clinic.nair;
      const person = { ...system.records(PersonSchema).get(id), status: "PERSON_STATUS_INACTIVE" };
      // Saved twice as inactive. The second time only the note differs, so the staff must not be
      // told again: one message is expected.
      for (const obs of ["", "Mudou-se"]) await clinic.call("PUT", "/pessoas", { id, person: { ...person, obs } });
      const told = inboxOf(system, "loja.admin").filter(({ title }) => title?.includes("está inativo e tem 1 horário"));
      const remove = () => outcome(clinic.call("DELETE", `/pessoas/${id}`));
      const refused = await remove();
      // With the series gone nothing is to come, and the same deletion is accepted.
      await clinic.cancel();
      return [told.length, refused, await remove()];
    },
    [1, expect.stringContaining("Cancele na agenda o que ainda vem"), "done"],
  ],
  [
    "whoever switches a professional off hears that others still book with her",
    async (clinic) => {
      // The series is Bruno's, so Elaine has no session of her own here; the message comes all the
      // same.
      const id = clinic.elaine.personId!;
      const person = { ...system.records(PersonSchema).get(id), status: "PERSON_STATUS_INACTIVE" };
      await clinic.call("PUT", "/pessoas", { id, person });
      return inboxOf(system, "loja.admin").filter(({ title }) => title?.includes("a agenda ainda marca")).length;
    },
    1,
  ],
  [
    "a document names one day, never the series",
    async (clinic) => {
      const id = await clinic.authorize("01-27");
      // The stored series has a recurrence rule, by which the check recognises it. The days of a
      // series pass.
      const pedido = { agendaEventId: clinic.series.id };
      return outcome(clinic.call("PUT", `/pedidos/${id}`, { pedido, updateMask: { paths: ["agendaEventId"] } }));
    },
    expect.stringContaining("Escolha o dia."),
  ],
  [
    "an appointment that begins to repeat keeps its authorization on its own day",
    async (clinic) => {
      const startTime = at("01-29");
      const own = { title: "Avaliação", scheduleId: clinic.schedule, startTime };
      const { event } = await clinic.call<{ event: EventJson }>("POST", "/agenda/events", { event: own });
      // The date only serves to find some day; the appointment in `more` replaces it.
      const id = await clinic.authorize("01-27", false, { agendaEventId: event.id });
      await clinic.change(event.id!, { recurrenceRule: "FREQ=WEEKLY;COUNT=3" });
      // The old id now belongs to the series, so the order must have got the id of the day
      // instead, still at the same time.
      return [orders(system).get(id).agendaEventId === event.id, await clinic.when(id)];
    },
    [false, "01-29 10:00"],
  ],
  [
    "a customer hears of the whole series when it is moved or deleted",
    async (clinic) => {
      const moved = { startTime: at("01-07", "11:00"), endTime: at("01-07", "12:00") };
      await clinic.change(clinic.series.id!, moved);
      // Sends the mail about the move before the deletion follows, so that there are two mails to
      // look at.
      await clinic.told();
      await clinic.call("DELETE", `/agenda/events/${clinic.series.id}`);
      await clinic.told();
      return mailsTo(world.store, clinic.nair.email).map(({ text }) => text.includes("(toda a série)"));
    },
    [true, true],
  ],
])("%s", async (_what, run, expected) => expect(await run(await new Clinic().begin())).toEqual(expected));

/**
 * Replaces the whole list of closed dates. A date that is not named again is open once more, which
 * the test of the closed agenda uses.
 */
const close = (clinic: Clinic, ...dates: string[]) =>
  clinic.call("PUT", `/schedules/${clinic.schedule}`, {
    schedule: { exceptions: dates.map((date) => ({ date: `2027-${date}`, reason: "Fechado" })) },
    updateMask: { paths: ["exceptions"] },
  });

it("what comes each month leaves out and names the weekdays on which nobody works, unless it begins on one", async () => {
  const clinic = new Clinic();
  const availability = [1, 2, 3, 4, 5].map((day) => ({
    ...{ startTime: "08:00", endTime: "18:00", active: true },
    dayOfWeek: weekdays[day - 1],
  }));
  await clinic.call("PUT", `/schedules/${clinic.schedule}`, {
    schedule: { availability },
    updateMask: { paths: ["availability"] },
  });
  clinic.on("01-04");
  const book = async (day: string) => {
    const event = { title: "Aparelho", startTime: at(day), scheduleId: clinic.schedule };
    const series = { ...event, recurrenceRule: "FREQ=MONTHLY;COUNT=4" };
    return (await clinic.call<{ closedDays: string[] }>("POST", "/agenda/events", { event: series })).closedDays;
  };
  // 28 February and 28 March are Sundays.
  expect(await book("01-28")).toEqual([at("02-28"), at("03-28")]);
  // 10 January is a Sunday itself. Whoever starts there works on such days, so not even Saturday,
  // 10 April, is left out.
  expect(await book("01-10")).toEqual([]);
});

it("a series leaves out the days on which the agenda is closed, names them, and has them again once it opens", async () => {
  const clinic = new Clinic();
  await close(clinic, "01-20", "02-10");
  // Five weeks from 13 January to 10 February. Closed days use up the count, so three sessions
  // remain instead of the series running on to make up for them.
  const event = {
    ...{ title: "Sessão", startTime: at("01-13"), scheduleId: clinic.schedule, recurrenceRule: "FREQ=WEEKLY;COUNT=5" },
    ...{ customerName: "Nair", customerEmail: clinic.nair.email, reminders: [{ minutesBefore: 60 }] },
  };
  clinic.on("01-04");
  const { closedDays } = await clinic.call<{ closedDays: string[] }>("POST", "/agenda/events", { event });
  expect(closedDays).toEqual([at("01-20"), at("02-10")]);
  const days = async () => (await clinic.days()).map((day) => shown(day).slice(0, 5));
  expect(await days()).toEqual(["01-13", "01-27", "02-03"]);
  // Goes through all five dates, half an hour before the session would begin, when the reminder of
  // 60 minutes is due. Three mails in the end mean that the closed days brought none.
  for (const day of ["01-13", "01-20", "01-27", "02-03", "02-10"]) {
    vi.setSystemTime(new Date(at(day, "09:30")));
    await clinic.told();
  }
  expect(mailsTo(world.store, clinic.nair.email)).toHaveLength(3);
  clinic.on("01-14");
  // Names 10 February only, which opens 20 January again; the session of that day comes back
  // without being booked anew.
  await close(clinic, "02-10");
  expect(await days()).toEqual(["01-13", "01-20", "01-27", "02-03"]);
});

it("a day that is closed after it was booked stays until somebody cancels it, and the customer is told then", async () => {
  const clinic = await new Clinic().begin();
  clinic.on("01-20");
  // Bruno himself is away, not the whole agenda, and only after the day was booked. So it must not
  // vanish by itself.
  const resource = { exceptions: [{ date: "2027-01-27", reason: "Doente" }] };
  await clinic.call("PUT", `/resources/${clinic.bruno.resourceId}`, {
    resource,
    updateMask: { paths: ["exceptions"] },
  });
  const [day] = await clinic.days("01-27", "01-28");
  expect(day).toMatchObject({ startTime: at("01-27") });
  // Nobody is booked into what a series left free.
  expect(await clinic.cancel(day!.id)).toBe("done");
  expect((await clinic.told()).filter((subject) => /cancelado/.test(subject))).toHaveLength(1);
  // Only 3 February is left in this period: the 27th does not come back after it was cancelled.
  expect((await clinic.days("01-21", "02-04")).map(shown)).toEqual(["02-03 10:00"]);
});

describe("a customer who moves his time in the portal", () => {
  // Acts as the customer with an active account, so that the portal's own rules apply and not
  // those of the staff.
  const portalOf = (person: PersonJson) =>
    new Context(world.store, { orgId: "loja", customer: createAccount(system, person, { status: "active" }) });
  const ask = <T>(customer: Context, path: string, body: object) => world.call<T>(customer, "POST", path, body);
  type Appointment = { appointment: PortalAppointmentJson };

  it("keeps length, room and notes, is offered only times that have room for them, and the company reads both times", async () => {
    const clinic = new Clinic().on("01-04");
    const people = system.records(PersonSchema);
    // Bruno has to be shown in the portal to be offered there. The stored person is spread in,
    // because the update takes a whole record.
    people.update(clinic.bruno.personId!, { ...people.get(clinic.bruno.personId!), showInPortal: true });
    const room = clinic.resource({ name: "Sala 1", type: "RESOURCE_TYPE_ROOM" });
    const own = { title: "Sessão", scheduleId: clinic.schedule, customerId: clinic.nair.id, customerName: "Nair" };
    const book = (startTime: string, endTime: string, resourceIds: string[], more: EventJson = {}) =>
      clinic.call<{ event: EventJson }>("POST", "/agenda/events", {
        event: { ...own, startTime, endTime, resources: resourceIds.map((resourceId) => ({ resourceId })), ...more },
      });
    const { resourceId } = clinic.bruno;
    // 90 minutes, unlike the usual 60 of the schedule, so that a length that got lost on the way
    // would show.
    const { event } = await book(at("01-06"), at("01-06", "11:30"), [resourceId, room], { notes: "Maca alta" });
    // Somebody else is in the room from 10:00 on.
    await book(at("01-07"), at("01-07", "18:00"), [room], { customerId: "", customerName: "Rui" });
    const customer = portalOf(clinic.nair);
    // `replacesId` names the appointment to be moved, from which length and room are taken.
    const wish = { resourceId, day: "2027-01-07", replacesId: event.id };
    const { slots = [] } = await ask<ListSlotsResponseJson>(customer, "/portal/slots", wish);
    // 90 minutes have to end by 10:00, when the room is taken: 08:00 and 08:30 do, 09:00 would
    // last until 10:30.
    expect(slots.map((slot) => shown(slot))).toEqual(["01-07 08:00", "01-07 08:30"]);
    const move = (startTime: string) =>
      ask<Appointment>(customer, "/portal/appointments", { resourceId, startTime, replacesId: event.id });
    // Asks for a time that was not offered, to show that the booking checks the room itself.
    expect(await outcome(move(at("01-07", "09:00")))).toContain("SLOT_TAKEN");
    const { appointment } = await move(at("01-07", "08:30"));
    const moved = await clinic.call<{ event: EventJson }>("GET", `/agenda/events/${appointment.id}`);
    expect(moved.event).toMatchObject({ endTime: at("01-07", "10:00"), notes: "Maca alta" });
    // The customer named only Bruno; the room came along from the old appointment.
    expect(moved.event.resources!.map(({ resourceName }) => resourceName)).toEqual(["Bruno", "Sala 1"]);
    const told = inboxOf(system, "loja.admin").map(({ body }) => body);
    expect(told).toContainEqual(expect.stringContaining("de 06/01/2027 às 10:00 para 07/01/2027 às 08:30"));
  });

  it("takes his authorization along, at members' prices only while his card is good", async () => {
    const clinic = new Clinic().on("01-04");
    // The owner of the agreement asks for a valid card, which the contract over the same service
    // provides.
    const owner = system.records(PersonSchema).create({
      ...{ name: "Clube", status: "PERSON_STATUS_ACTIVE", showInPortal: true, requireValidCarteirinha: true },
      contractServiceId: "session",
    });
    const partnerships = system.records(PartnershipSchema);
    partnerships.update(clinic.agreement, { ...partnerships.get(clinic.agreement), personId: owner.id });
    const card = { tipo: "TIPO_CONTRACTSALES", pessoa: { id: clinic.nair.id, nome: "Nair" } };
    // The discount of 150 brings the contract down to nothing, so no payment is needed for the
    // card. It runs for a month from 4 January, hence until 4 February.
    await clinic.call("POST", "/pedidos", {
      pedido: {
        ...card,
        servicos: [{ servicoId: "session", quantidade: 1, descontoValor: 150 }],
        contract: { recurrenceType: "MONTHLY", recurrenceIncrement: 1 },
      },
    });
    const customer = portalOf(clinic.nair);
    const { authorization } = await ask<{ authorization: PortalOrderJson }>(customer, "/portal/authorizations", {
      ...{ partnershipId: clinic.agreement, professionalId: clinic.bruno.personId, serviceIds: ["session"] },
      ...{ resourceId: clinic.bruno.resourceId, startTime: at("01-06") },
    });
    // The portal booked the day together with the authorization, so its id is read from the order.
    const { agendaEventId: replacesId } = orders(system).get(authorization.id!);
    const move = (startTime: string) =>
      outcome(ask<Appointment>(customer, "/portal/appointments", { startTime, replacesId }));
    // 10 February lies after the end of the card and is refused; 13 January lies before it and
    // goes through, with price and share unchanged.
    expect(await move(at("02-10"))).toContain("A sua carteirinha vale até 04/02/2027");
    expect(await move(at("01-13", "11:00"))).toBe("done");
    expect([await clinic.when(authorization.id!), clinic.terms(authorization.id!)]).toEqual(["01-13 11:00", "90, 40"]);
    // What nobody has paid he may give back himself.
    expect(await outcome(ask(customer, `/portal/appointments/${replacesId}/cancel`, {}))).toBe("done");
    // The customer cancelled just the appointment, and the open authorization ended with it.
    expect(clinic.terms(authorization.id!)).toBe("cancelled");
  });
});

it("of two authorizations for one day the last one ends it, also when it is deleted, and the customer is told", async () => {
  const clinic = new Clinic().on("01-04");
  const event = { title: "Sessão", scheduleId: clinic.schedule, startTime: at("01-06"), customerId: clinic.nair.id };
  const { event: day } = await clinic.call<{ event: EventJson }>("POST", "/agenda/events", {
    event: { ...event, customerName: "Nair", customerEmail: clinic.nair.email },
  });
  const authorize = async () => {
    const id = await clinic.authorize("01-06", false, { agendaEventId: day.id });
    // `authorize` posts as staff, so the origin is set afterwards, to make both count as ordered
    // by the customer in the portal.
    changeOrder(system, id, (order) => ({ ...order, origem: "portal" }), { right: null });
    return id;
  };
  const [first, second] = [await authorize(), await authorize()];
  vi.setSystemTime(Date.now() + 20 * 60_000);
  await clinic.call("POST", `/pedidos/${first}/cancel`, { reason: "Engano" });
  // The second authorization still needs the day, so it stays.
  expect(await clinic.days()).toHaveLength(1);
  await clinic.call("DELETE", `/pedidos/${second}`);
  // Deleting the last one ends the day just as cancelling would. The customer gets a single mail,
  // as the first cancellation changed nothing for her.
  expect([await clinic.days(), (await clinic.told()).length]).toEqual([[], 1]);
});
