/** Overview of an accountant's clients: what they issued in a period, and how they use the system. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { CteSchema } from "#schema/cte/cte_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { NfseSchema } from "#schema/nfse/nfse_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import {
  ParceiroService,
  type ClienteJson,
  type NotasJson,
  type UsoClienteJson,
} from "#schema/parceiro/parceiro_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { companyName } from "../../../src/core/config/companyName.ts";
import { calendarDay } from "../../../src/core/filters/datePresets.ts";
import { daysBetween } from "../../../src/core/money/dueDates.ts";
import { fromCents, sum, toCents } from "../../../src/core/money/money.ts";
import { ownNotes } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { RecordKind } from "../../../src/modules/partner/shared/recordKinds.ts";
import { STATE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { accessesOf } from "../../core/access/devices.ts";
import { Context } from "../../core/context.ts";
import { members } from "../../core/notifications.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { noSales } from "../tax/shared/noSales.ts";
import { wasSimples } from "../nfe/shared/pastRegime.ts";
import { readPeriod, type Period } from "./periods.ts";
import { xmlDeliveredAt } from "./shared/deliveries.ts";
import { followedOrgs } from "./shared/followed.ts";
import { newestSped } from "./shared/sped.ts";

const { method } = ParceiroService;

/**
 * Both ends are inclusive. Other date fields go in as `fieldName`, so that each kind of record is
 * measured by the date that counts for it.
 */
const during = ({ first, last }: Period, fieldName = "dataHoraEmissao"): FilterConditionJson[] => [
  { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: first },
  { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: last },
];

/**
 * Counts all authorised notes of the type first, then takes off those that an entry of `noSales`
 * matches. Each entry is subtracted on its own, so the entries must not overlap, or a note would
 * be taken off twice. With 10 notes, of which 2 match one entry and 1 another, the quantity is 7.
 */
function issued(context: Context, tipo: "nfe" | "nfce", period: Period): NotasJson {
  const notes = context.records(NfeSchema);
  const all = { match: { tipo, situacao: "AUTORIZADA" }, conditions: during(period) };
  const quantity = notes.count(all);
  if (!quantity) return { quantidade: 0, valor: 0 };
  // `all.match` is spread last, so type and status stay those asked for whatever an entry says.
  // Entries without notes drop out here, which spares their sum below.
  const others = noSales
    .map(({ match, conditions }) => ({
      match: { ...match, ...all.match },
      conditions: [...all.conditions, ...conditions],
    }))
    .map((query) => ({ query, count: notes.count(query) }))
    .filter(({ count }) => count);
  // The subtraction runs in whole cents, since decimal fractions would drift with each step.
  return {
    quantidade: quantity - others.reduce((sum, { count }) => sum + count, 0),
    valor: fromCents(
      others.reduce((cents, { query }) => cents - toCents(notes.sum("total", query)), toCents(notes.sum("total", all))),
    ),
  };
}

/** Services are taxed in the month of the work, and their notes may be issued or replaced in the next one. */
const served = (period: Period) => during(period, "dataCompetencia");

/**
 * The service notes have their own status codes, with the prefix `SITUACAO_`. With none in the
 * period the sum is not asked for.
 */
function services(context: Context, period: Period): NotasJson {
  const query = { match: { situacao: "SITUACAO_AUTORIZADA" }, conditions: served(period) } as const;
  const notes = context.records(NfseSchema);
  const quantidade = notes.count(query);
  return { quantidade, valor: quantidade ? notes.sum("total", query) : 0 };
}

/** Purchases are booked in the month in which they were accepted, as in the files of that month; the others wait in that of their notes. */
function incoming(context: Context, period: Period): NotasJson {
  const notes = context.records(NfeSchema);
  // The two queries share no status, so a note counts once. One issued on 30 January and accepted
  // on 2 February is in January while it waits, and in February from then on.
  const queries = [
    { situacao: "ACEITA", conditions: during(period, "entradaDataHoraAceiteRejeicao") },
    { situacao: ["PENDENTE", "MANIFESTADA"], conditions: during(period) },
  ].map(({ situacao, conditions }) => ({ match: { tipo: "nfeentrada", situacao }, conditions }));
  return {
    quantidade: queries.reduce((all, query) => all + notes.count(query), 0),
    valor: sum(queries.map((query) => notes.sum("total", query))),
  };
}

/** A carrier earns by freights, which have no figure of their own here. */
const freights = (context: Context, period: Period): number =>
  context
    .records(CteSchema)
    .sum("valorPrestacao", { match: { situacao: STATE.authorised }, conditions: during(period, "dataEmissao") });

/**
 * Must add up the same four sources as `now` in `clientView`, because the two are compared to give
 * the change in percent.
 */
const revenue = (context: Context, period: Period): number =>
  sum([
    issued(context, "nfe", period).valor,
    issued(context, "nfce", period).valor,
    services(context, period).valor,
    freights(context, period),
  ]);

/**
 * A file that exists decides before the tax regime does. As the newest file is taken, a correction
 * generated after a sent file puts the month back to `GERADO` until it is sent itself.
 */
function spedOf(context: Context, competencia: string): string {
  const file = newestSped(context, competencia);
  if (file) return file.enviadoContadorEm ? "ENVIADO" : "GERADO";
  return wasSimples(context, competencia) ? "DISPENSADO" : "PENDENTE";
}

/**
 * In percent, as `variacao` is, and for rises and falls alike.
 */
const LARGE_CHANGE = 25;
const MANY_CANCELLED = 5;
const SOON_DAYS = 30;

/** Priority of a client in the list. */
function urgencyOf({
  canceladas = 0,
  denegadas = 0,
  semMovimento,
  sped,
  variacao = 0,
  certificadoDias,
}: ClienteJson): ClienteJson["tom"] {
  // An unknown number of days counts as 0 here, so a client without a certificate date is not
  // taken for one whose certificate has expired.
  if (denegadas > 0 || (certificadoDias ?? 0) < 0) return "DANGER";
  // Here an unknown number of days falls back to the limit itself, and 30 < 30 is false: no
  // warning. With 29 days left there is one.
  const wantsLook =
    canceladas >= MANY_CANCELLED ||
    Math.abs(variacao) >= LARGE_CHANGE ||
    sped === "PENDENTE" ||
    (certificadoDias ?? SOON_DAYS) < SOON_DAYS;
  if (wantsLook) return "WARNING";
  // Reached only without danger or warning, so an idle client whose SPED file is pending still
  // shows as `WARNING`.
  return semMovimento ? "NEUTRAL" : "SUCCESS";
}

/**
 * The context that comes in is the accountant's; the new one carries the client's `orgId`, and the
 * records below are read through it. Access is not checked here: callers pass what `followedOrgs`
 * returned.
 */
function clientView({ store, partner }: Context, org: OrgJson, period: ReturnType<typeof readPeriod>): ClienteJson {
  const context = new Context(store, { partner, orgId: org.id });
  const { dfe } = context.records(ConfigSchema).find(org.id!) ?? {};
  const [nfe, nfce, nfse, entradas] = [
    issued(context, "nfe", period),
    issued(context, "nfce", period),
    services(context, period),
    incoming(context, period),
  ];
  const count = (situacao: string) =>
    context.records(NfeSchema).count({ match: { tipo: ownNotes, situacao }, conditions: during(period) });
  // Notes for goods count by their date of issue, those for services by the month of the work, as
  // in the figures beside them.
  const canceladas =
    count("CANCELADA") +
    context.records(NfseSchema).count({ match: { situacao: "SITUACAO_CANCELADA" }, conditions: served(period) });
  const denegadas = count("DENEGADA");
  const ladings = context.records(CteSchema).count({
    match: { situacao: [STATE.authorised, STATE.cancelled] },
    conditions: during(period, "dataEmissao"),
  });
  // Notes that sell nothing, such as a gift's, are in the books too.
  const semMovimento = ![count("AUTORIZADA"), nfse.quantidade, canceladas, denegadas, ladings].some(Boolean);
  // The same sum as `revenue`, but from figures already read, so that their queries do not run
  // twice.
  const now = sum([nfe.valor, nfce.valor, nfse.valor, freights(context, period)]);
  const before = revenue(context, period.before);
  // Rounded to one decimal: from 1000.00 to 1234.56 gives 234.56, then 235, then 23.5. Without
  // earlier revenue there is nothing to divide by, and 0 stands for that; `semFaturamento` tells
  // it from a real standstill.
  const variacao = before > 0 ? Math.round(((now - before) / before) * 1000) / 10 : 0;
  const validUntil = dfe?.certificado?.validade;
  // Rounded down, so a certificate that ran out an hour ago has -1 days and means danger, while
  // one with twelve hours left has 0 and means a warning.
  const certificadoDias = validUntil ? Math.floor((Date.parse(validUntil) - Date.now()) / 86_400_000) : undefined;
  const sped = spedOf(context, period.competencia);
  // Purchases alone are enough for XML files to exist, though they do not count as activity of the
  // client.
  const hasXml = !semMovimento || Boolean(entradas.quantidade);
  const xmlMes = !hasXml ? "DISPENSADO" : xmlDeliveredAt(store, org.id!, period.competencia) ? "ENVIADO" : "GERADO";
  // Goes into both the answer and `urgencyOf`, so the tone rests on the very numbers that are
  // shown.
  const figures = { canceladas, denegadas, semMovimento, sped, variacao, certificadoDias };
  return {
    orgId: org.id,
    nome: companyName(org),
    cpfCnpj: org.cpfCnpj,
    nfe,
    nfce,
    nfse,
    entradas,
    ...figures,
    xmlMes,
    semFaturamento: before <= 0,
    certificadoValidade: validUntil,
    tom: urgencyOf(figures),
  };
}

/**
 * Position is rank in the list. `NEUTRAL` comes last, after the clients with whom all is well,
 * since nothing happened there.
 */
const urgency = ["DANGER", "WARNING", "SUCCESS", "NEUTRAL"];
const byName = (a: { nome?: string }, b: { nome?: string }) => (a.nome ?? "").localeCompare(b.nome ?? "", "pt-BR");

// The companies are determined anew on each call, so a withdrawn access drops out at the next one.
// The totals are added up from the rows returned, and therefore agree with the list.
rule(method.visaoGeral, (request, context) => {
  const period = readPeriod(request);
  // Clients that need attention come first.
  const clientes = followedOrgs(context)
    .map((org) => clientView(context, org, period))
    .sort((a, b) => urgency.indexOf(a.tom!) - urgency.indexOf(b.tom!) || byName(a, b));
  const total = (name: "nfe" | "nfce" | "nfse" | "entradas"): NotasJson => ({
    quantidade: clientes.reduce((count, client) => count + (client[name]?.quantidade ?? 0), 0),
    valor: sum(clientes.map((client) => client[name]?.valor as number)),
  });
  const count = (name: "canceladas" | "denegadas") => clientes.reduce((all, client) => all + (client[name] ?? 0), 0);
  return {
    clientes,
    totais: {
      nfe: total("nfe"),
      nfce: total("nfce"),
      nfse: total("nfse"),
      entradas: total("entradas"),
      canceladas: count("canceladas"),
      denegadas: count("denegadas"),
    },
    periodoRotulo: period.rotulo,
    atualizadoEm: new Date().toISOString(),
  };
});

/** Number of records created in the period, by kind. */
const counts: Record<RecordKind, (context: Context, period: Period) => number> = {
  // Limited to two types, because the same collection also holds other documents, such as
  // authorizations.
  vendas: (context, period) =>
    context.records(PedidoSchema).count({ match: { tipo: ["ped", "os"] }, conditions: during(period, "createdAt") }),
  contas: (context, period) => context.records(ContasSchema).count({ conditions: during(period, "createdAt") }),
  caixa: (context, period) => context.records(MovimentoCaixaSchema).count({ conditions: during(period, "createdAt") }),
  // Products and people keep their creation time inside `fields`, unlike the records above.
  produtos: (context, period) =>
    context.records(ProdutoSchema).count({ conditions: during(period, "fields.createdAt") }),
  pessoas: (context, period) => context.records(PersonSchema).count({ conditions: during(period, "fields.createdAt") }),
};

/**
 * `semAcesso30Dias` in the answer of `getUso` counts by this limit and has the number in its name,
 * so the two belong together.
 */
const LONG_AGO = 30;

/**
 * Visits are gathered person by person. A member may also work for other companies, so visits are
 * kept only if they went to this one.
 */
function usageView({ store, partner }: Context, org: OrgJson, period: Period): UsoClienteJson {
  const context = new Context(store, { partner, orgId: org.id });
  // Do not count the accountant's own visits.
  const visits = members(context)
    .filter(({ id }) => id !== partner.id)
    .flatMap(({ id }) => accessesOf(store, id!))
    .filter(({ orgId }) => orgId === org.id)
    .map(({ datetime = "" }) => Date.parse(datetime));
  const [start, end] = [daySpan(period.first)!.start, daySpan(period.last)!.end];
  const logins = visits.filter((at) => at >= start && at <= end).length;
  // Looks at all visits, not just those of the period; 0 remains if there were none.
  const latest = visits.reduce((last, at) => Math.max(last, at), 0);
  // Counts calendar days, not spans of 24 hours. -1 is reserved for "nobody ever", and `Math.max`
  // keeps a latest visit dated after today from looking like that.
  const diasSemAcesso = latest ? Math.max(0, daysBetween(calendarDay(new Date(latest)), calendarDay())) : -1;
  const registros = Object.fromEntries(Object.entries(counts).map(([code, count]) => [code, count(context, period)]));
  // -1 has to be tested apart, being below the limit. So 6 days give success, 7 a warning, 30
  // danger, and -1 danger too.
  const isAway = diasSemAcesso < 0 || diasSemAcesso >= LONG_AGO;
  return {
    orgId: org.id,
    nome: companyName(org),
    cpfCnpj: org.cpfCnpj,
    registros,
    logins,
    diasSemAcesso,
    tone: isAway ? "danger" : diasSemAcesso >= 7 ? "warning" : "success",
    acessoHint: latest
      ? `Último acesso em ${new Date(latest).toLocaleDateString("pt-BR")}`
      : "Ninguém da empresa entrou ainda",
    emUso: logins > 0 || Object.values(registros).some((count) => count > 0),
  };
}

// Sorted by name alone, unlike the overview, where urgency comes first.
rule(method.getUso, (request, context) => {
  const period = readPeriod(request);
  const itens = followedOrgs(context)
    .map((org) => usageView(context, org, period))
    .sort(byName);
  return {
    clientes: itens.length,
    logins: itens.reduce((all, { logins = 0 }) => all + logins, 0),
    emUso: itens.filter(({ emUso }) => emUso).length,
    semAcesso30Dias: itens.filter(({ diasSemAcesso = 0 }) => diasSemAcesso < 0 || diasSemAcesso >= LONG_AGO).length,
    itens,
  };
});
