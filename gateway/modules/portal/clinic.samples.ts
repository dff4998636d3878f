/** Samples of a benefit agreement with a clinic: two professionals with own hours, and membership cards in every state. */
import { PartnershipSchema } from "#schema/partnership/partnership_pb.js";
import { PartnershipProfessionalSchema } from "#schema/partnershipprofessional/partnershipprofessional_pb.js";
import { PartnershipServiceSchema } from "#schema/partnershipservice/partnershipservice_pb.js";
import type { AvailabilityRuleJson } from "#schema/agenda/common/common_pb.js";
import { ResourceSchema } from "#schema/agenda/resource/resource_pb.js";
import { ScheduleSchema } from "#schema/agenda/schedule/schedule_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { FileApprovalStatusJson } from "#schema/filemanager/filemanager_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, type Day } from "../../../src/core/money/dueDates.ts";
import { CARD, PHOTO_FOLDER } from "../../../src/modules/membershipcards/shared/cards.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { settleOrder } from "../../../src/modules/orders/shared/totals.ts";
import { readMessage } from "../../core/protoJson.ts";
import { newId } from "../../core/records.ts";
import { shapes, writePng, type Color } from "../../core/samples/picture.ts";
import type { Sample } from "../../core/samples/samples.ts";
import { withUploads } from "../orders/shared/files.ts";
import { orders } from "../orders/shared/orders.ts";
import { createAccount } from "./accounts.ts";
import { makePerson } from "./samplePeople.ts";
import { bookPastPayments } from "../orders/shared/pastPayments.ts";
import { weekdays } from "../agenda/shared/hours.ts";

/**
 * Records that the sample looks up and does not make itself: the configuration, a PIX payment
 * method and the coffee subscription service. Without either of the first two it writes nothing at
 * all.
 */
export const after = ["config", "person", "paymentMethods", "agenda", "portal", "contracts"];
export const demoOnly = true;

/**
 * One text for two places: the portal settings show it, and each card stores it as
 * `acceptedTerms`.
 */
const terms = `1. A carteirinha é pessoal e vale pelo período contratado.
2. Os atendimentos são agendados pelo portal e pagos com os valores do convênio.
3. Horários podem ser remarcados até 24 horas antes.
4. A foto do titular passa por conferência antes de aparecer na carteirinha.`;

/**
 * Noon at the fixed offset -03:00 is 15:00 UTC, so the moment falls on the same calendar day in
 * both.
 */
const noon = (day: Day) => `${day}T12:00:00-03:00`;

/** A cardholder. Days count from today; `end` is the card's last day. */
interface Holder {
  name: string;
  /**
   * Nine digits that go to `makePerson` along with the name.
   */
  root: string;
  end: number;
  /**
   * Left out for a paid card, which is stored as `FECHADO` with a PIX payment.
   */
  state?: "open" | "cancelled";
  /**
   * Adds a second, unpaid order that begins on the card's last day.
   */
  isRenewed?: boolean;
  /**
   * Left out, no picture is uploaded. `FILE_APPROVAL_STATUS_UNSPECIFIED` uploads one that still
   * waits for its check.
   */
  photo?: FileApprovalStatusJson;
  /**
   * Reason shown with a judged photo; a photo that still waits is stored without it.
   */
  note?: string;
}
/**
 * The position in this list matters: it gives the card its contract number and the portrait its
 * colors. An `end` of 365 makes a card that begins today, or a day earlier if a leap day lies in
 * between; -9 makes one that has already expired.
 */
const holders: Holder[] = [
  { name: "Rita Campos", root: "318204957", end: 12, photo: "FILE_APPROVAL_STATUS_APPROVED" },
  {
    name: "Caio Antunes",
    root: "427190386",
    end: 210,
    photo: "FILE_APPROVAL_STATUS_REJECTED",
    note: "O rosto está na sombra. Tire outra com mais luz.",
  },
  { name: "Lídia Fontoura", root: "509318274", end: -9, photo: "FILE_APPROVAL_STATUS_APPROVED" },
  { name: "Breno Salgado", root: "613847205", end: 365, state: "open" },
  { name: "Tainá Moura", root: "724915308", end: 20, isRenewed: true, photo: "FILE_APPROVAL_STATUS_UNSPECIFIED" },
  { name: "Osvaldo Pinho", root: "835026419", end: 90, state: "cancelled" },
];

/**
 * `portrait` goes through these in turn, so the fourth holder has the first color again.
 */
const skins: Color[] = [
  [233, 190, 160],
  [150, 98, 70],
  [205, 150, 118],
];

/** A simple drawn portrait. */
function portrait(place: number): string {
  // Place 4 takes skin 4 % 3 = 1, the second one, and a red value of 60 + 48 = 108 for the hair.
  // The green value 110 + place * 14 below is the first to leave the range of a byte: place 10
  // gives 250, place 11 would give 264.
  const [skin, hair]: Color[] = [skins[place % skins.length]!, [60 + place * 12, 44, 36]];
  const dark: Color = [40, 32, 30];
  const picture = writePng(
    shapes(
      [196, 214, 226],
      [150, 176, 192],
      [[70, 110 + place * 14, 130], 0.5, 1.08, 0.44, 0.34],
      [hair, 0.5, 0.42, 0.27, 0.31],
      [skin, 0.5, 0.48, 0.21, 0.26],
      [dark, 0.42, 0.46, 0.022, 0.018],
      [dark, 0.58, 0.46, 0.022, 0.018],
      [[176, 92, 88], 0.5, 0.6, 0.06, 0.014],
    ),
    [240, 320],
  );
  // `withUploads` receives the picture as base64 text, like a file sent by a browser.
  return picture.toString("base64");
}

/**
 * Repeats the periods for each of the first six entries of `weekdays`. The two periods of the
 * clinic thus become 6 * 2 = 12 rules, and the entries after the sixth get none.
 */
const hours = (...periods: [string, string][]): AvailabilityRuleJson[] =>
  weekdays
    .slice(0, 6)
    .flatMap((dayOfWeek) => periods.map(([startTime, endTime]) => ({ dayOfWeek, startTime, endTime, active: true })));

/**
 * Builds the clinic from the bottom up, since each record keeps the ids of those before it:
 * services, then the clinic and its agreement, then the schedule and its professionals, then the
 * portal settings, and last the holders with their cards.
 */
const sample: Sample = (context, size) => {
  const config = context.records(ConfigSchema).find(context.orgId);
  const pix = context
    .records(PaymentMethodSchema)
    .list()
    .find(({ tipoPagamento }) => tipoPagamento === "PIX");
  // This comes before the first write, so a refused run leaves no half of a clinic behind. Below
  // it, `config` and `pix` are known to exist.
  if (size !== "full" || !config || !pix) return;
  const service = (nome: string, valorUnitario: number) =>
    context.records(ServicoSchema).create({ nome, valorUnitario, un: "UN", situacao: "ATIVO" });
  // The price is repeated in the lines and payments of the cards below. Change all of them
  // together, or the samples hold cards whose amount differs from their plan.
  const plan = service("Plano Bem-Estar", 180);
  const [visit, exam, back] = [
    service("Consulta clínica", 160),
    service("Exame de sangue", 68),
    service("Retorno", 60),
  ] as const;
  // May be missing: its id is then an empty string, which the filter on the portal settings takes
  // out.
  const subscription = context.records(ServicoSchema).list({ main: "Assinatura de café, 1 kg", limit: 1 })[0];

  // `contractServiceId` ties the agreement to the plan: the portal finds the agreement of an offer
  // by comparing this field with the service that was ordered.
  const clinic = makePerson(context, "Clínica Bem-Estar", "946137520", {
    showInPortal: true,
    requireValidCarteirinha: true,
    contractServiceId: plan.id,
    contractServiceName: plan.nome,
    authorizationPaymentMinutes: 45,
    authorizationRequiresSchedule: true,
    portalBenefits:
      "Consultas e exames com valores de convênio, com hora marcada e sem fila.\nA carteirinha vale por um ano para você.",
  });
  const { id: partnershipId = "" } = context
    .records(PartnershipSchema)
    .create({ name: "Clínica Bem-Estar", personId: clinic.id, personName: clinic.name });
  // Prices under the agreement, beside the normal ones: the visit costs 120 instead of 160, the
  // exam 45.5 instead of 68, and the return visit nothing, so it earns no commission either.
  for (const [{ id: serviceId, nome: serviceName }, amount, commission] of [
    [visit, 120, 80],
    [exam, 45.5, 30],
    [back, 0, 0],
  ] as const)
    context.records(PartnershipServiceSchema).create({ partnershipId, serviceId, serviceName, amount, commission });

  // Both professionals below use this one schedule, so a change here moves the hours of both. In
  // steps of 30 minutes the morning holds 8 times and the afternoon 9.
  const schedule = context.records(ScheduleSchema).create({
    name: "Clínica Bem-Estar",
    color: "#be185d",
    active: true,
    availability: hours(["08:00", "12:00"], ["13:30", "18:00"]),
    config: { defaultEventDuration: 30, slotInterval: 30, allowOverlap: true, closedOnNationalHolidays: true },
  });
  // The last value is the professional's own price for the visit. Where it is undefined, the entry
  // has no price of its own.
  for (const [name, root, specialty, own] of [
    ["Helena Prado", "157204839", "Clínica geral", 100],
    ["Otávio Reis", "268315940", "Cardiologia", undefined],
  ] as const) {
    const person = makePerson(context, name, root, {
      showInPortal: true,
      specialty,
      performedServices: [{ id: visit.id, name: visit.nome }],
    });
    // `bookable` lists a professional only with this type, a schedule and a person that is shown
    // in the portal. Leave one out and nobody can book this professional.
    context.records(ResourceSchema).create({
      name,
      type: "RESOURCE_TYPE_PROFESSIONAL",
      personId: person.id,
      personName: name,
      scheduleId: schedule.id,
      scheduleName: schedule.name,
    });
    // Spreading an undefined `own` adds nothing, so the second professional is stored without
    // `prices`. The first one has 100 for the visit, where the agreement says 120.
    context.records(PartnershipProfessionalSchema).create({
      partnershipId,
      personId: person.id,
      personName: name,
      ...(own && { prices: [{ serviceId: visit.id, serviceName: visit.nome, amount: own, commission: 70 }] }),
    });
    createAccount(context, person, { status: "active" });
  }
  // Both spreads keep the settings that earlier samples made. The list of services is replaced,
  // however, and not extended.
  context.records(ConfigSchema).update(context.orgId, {
    ...config,
    portalSettings: {
      ...config.portalSettings,
      contractServiceIds: [plan.id!, subscription?.id ?? ""].filter(Boolean),
      carteirinhaTerms: terms,
      allowServiceOrderRequest: true,
      allowDailyReport: true,
    },
  });

  holders.forEach(({ name, root, end, state, isRenewed, photo, note }, place) => {
    const person = makePerson(context, name, root);
    createAccount(context, person, { status: "active" });
    // The card and its renewal share this number, because `keep` reads it for both.
    const number = String(place + 1);
    // Stores one cycle of the holder's card, from its first to its last day, and returns it as
    // stored. `more` holds whatever differs from a plain unpaid card ordered in the portal.
    const keep = (from: Day, until: Day, more: PedidoJson) => {
      const id = more.id ?? newId();
      // An order cannot be made in the future: a renewal that begins in 20 days is dated today,
      // while a card that began months ago has its first day.
      const createdAt = noon(from < today() ? from : today());
      const numero = orders(context).nextNumber("numero", { tipo: CARD });
      // The order of the spreads decides. `more` overrides the status and origin above it, and
      // `contract` comes after it so that `more.contract` adds to the defaults instead of
      // replacing them all. Payments exist only for `FECHADO`.
      const order = settleOrder({
        tipo: CARD,
        situacao: "PENDENTE",
        numero,
        orgId: context.orgId,
        origem: "portal",
        pessoa: customerOf(person),
        createdAt,
        dataHoraRegistro: createdAt,
        updatedAt: createdAt,
        revisao: 1,
        userName: "Sistema",
        events: [
          {
            id: newId(),
            type: "PEDIDO_EVENT_TYPE_CREATED",
            createdAt,
            description: `${documentLabel({ tipo: CARD, numero })} criada`,
          },
        ],
        servicos: [
          {
            id: newId(),
            pedidoId: id,
            servicoId: plan.id,
            servicoNome: plan.nome,
            un: "UN",
            quantidade: 1,
            valorUnitario: 180,
            valorUnitarioOriginal: 180,
            numeroItem: 1,
          },
        ],
        ...more,
        id,
        contract: {
          number,
          status: "CONTRACT_STATUS_ACTIVE",
          recurrenceType: "YEARLY",
          recurrenceIncrement: 1,
          startDate: startOf(from),
          recurrenceDueDate: startOf(until),
          acceptedTerms: terms,
          acceptedAt: createdAt,
          firstId: id,
          ...more.contract,
        },
        ...(more.situacao === "FECHADO" && {
          dataHoraFechamento: createdAt,
          pagamentos: [
            {
              id: newId(),
              situacao: "EFETIVADO",
              formaPagamentoId: pix.id,
              formaPagamentoNome: pix.nome,
              tipoPagamento: "PIX",
              valorPago: 180,
              valorLiquido: 180,
              numeroParcelas: 1,
              createdAt,
              updatedAt: createdAt,
            },
          ],
        }),
      });
      // The order is stored before its payments are booked, as the booking belongs to an order
      // that exists.
      context.store.put(PedidoSchema.typeName, context.orgId, { id, data: readMessage(PedidoSchema, order) });
      bookPastPayments(context, order);
      return order;
    };
    const until = addDays(today(), end);
    // Both ids are made beforehand, because the card names its renewal and the renewal names the
    // card, and the card is stored first.
    const [id, nextId] = [newId(), newId()];
    const situacao = state === "open" ? "PENDENTE" : state === "cancelled" ? "CANCELADO" : "FECHADO";
    // The first day is counted back twelve months from the last. No holder is both renewed and
    // open: the `contract` of the open state takes the place of the one above it, including the id
    // of the renewal.
    const card = keep(addMonths(until, -12), until, {
      id,
      situacao,
      contract: isRenewed ? { recurrenceCreatedId: nextId } : {},
      ...(state === "open" && { contract: { dueDate: startOf(addDays(today(), 5)) } }),
      ...(state === "cancelled" && { cancelamentoMotivo: "Mudou de cidade" }),
    });
    // The renewal begins on the day the card ends and is due that same day. `firstId` points to
    // the first card, so both count as one contract.
    if (isRenewed)
      keep(until, addMonths(until, 12), {
        id: nextId,
        situacao: "PENDENTE",
        origem: "contrato",
        origemId: id,
        contract: { firstId: id, renewalNumber: 1, previousDueDate: startOf(until), dueDate: startOf(until) },
      });
    // Holders without a photo are finished here, with the card as `keep` stored it.
    if (!photo) return;
    const { files = [] } = withUploads(context, card, [
      { fileName: "titular.png", contentType: "image/png", base64Content: portrait(place), pathTable: PHOTO_FOLDER },
    ]);
    // A photo that waits for its check gets no approval fields at all. An approved one has them
    // without a note, as its holder has none.
    const judged =
      photo === "FILE_APPROVAL_STATUS_UNSPECIFIED"
        ? {}
        : {
            approvalStatus: photo,
            approvalNote: note,
            approvalUserName: "Elisa Prado",
            approvalAt: noon(addDays(today(), -2)),
          };
    // Stores the card a second time under the same id, now with its files. It starts from the
    // settled order that `keep` returned, so number, payments and contract stay as they were.
    context.store.put(PedidoSchema.typeName, context.orgId, {
      id,
      data: readMessage(PedidoSchema, { ...card, files: files.map((file) => ({ ...file, ...judged })) }),
    });
  });
};
export default sample;
