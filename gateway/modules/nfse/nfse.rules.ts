/** The register of notes of services: typed, changed and copied. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { followMailed } from "../nfe/shared/sending.ts";
import { NfseSchema, type NfseJson, type ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import { NfseService, type ListNfseRequestJson } from "#schema/nfse/service_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { demandSeen } from "../../core/colleagues.ts";
import { joinChanges } from "../../../src/core/services/bothChanged.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { daySpan, namedDay } from "../../core/zone.ts";
import { explain } from "../nfe/shared/explain.ts";
import { ordersOf } from "../nfe/shared/noteSales.ts";
import { replacementNews } from "./replacements.ts";
import { notesFromOrders } from "./shared/fromOrders.ts";
import { cancelNote, replaceNote } from "./shared/cancellation.ts";
import { supportedCity } from "./shared/cityHall.ts";
import { followUp, issueNote, xmlOf } from "./shared/emission.ts";
import {
  changeNote,
  completed,
  customerOf,
  demandOpen,
  headerOf,
  inRegimeOfMonth,
  labelOf,
  makeNote,
  mayChange,
  notes,
  withHeader,
} from "./shared/notes.ts";
import { tellOrders } from "./shared/orders.ts";
import { demandNoTwin } from "./shared/twins.ts";

/**
 * Binds each method of the note service to its rule. Reading rules go straight to the stored
 * notes, and writing rules pass through makeNote and changeNote, which return the note as it then
 * stands. Sending, querying, cancelling and replacing are handed to the shared modules, and the
 * rules here choose what the user reads when the city hall is silent. Whatever touches a note and
 * its sale together runs in one transaction, so that neither changes alone.
 */
const { method } = NfseService;

/** Conditions of a list request. "Até" includes the whole day, in the company's time. */
function conditionsOf(request: ListNfseRequestJson): FilterConditionJson[] {
  // The conditions gather here in a fixed order and are joined by the caller to those of the
  // request's own filter.
  const conditions: FilterConditionJson[] = [];
  const add = (
    fieldName: string,
    operator: FilterConditionJson["operator"],
    value?: string | number,
    fieldType?: FilterConditionJson["fieldType"],
  ) => {
    // An empty or missing value sets no condition, and neither does zero: totalGte 0 leaves the
    // list unfiltered. Values travel as text, so 150 becomes "150".
    if (value) conditions.push({ fieldName, operator, value: String(value), fieldType });
  };
  // Turns a moment into the first or last instant of its day in the company's zone. A missing
  // moment passes through as undefined, which add then skips.
  const edge = (moment: string | undefined, side: "start" | "end") =>
    moment && new Date(daySpan(namedDay(moment) ?? dayOf(moment))![side]).toISOString();
  // The unspecified situation is dropped, as it would match no stored note. If nothing is left, no
  // condition is set, and notes of every situation are listed.
  const situations = (request.situacao ?? []).filter((situacao) => situacao !== "SITUACAO_NAO_ESPECIFICADA");
  // The IN operator takes one text with quoted parts: two situations A and B become 'A','B'.
  if (situations.length) add("situacao", "IN", `'${situations.join("','")}'`);
  add("dataHoraEmissao", "GTE", edge(request.dataHoraEmissaoGte, "start"), "DATE_TIME");
  add("dataHoraEmissao", "LTE", edge(request.dataHoraEmissaoLte, "end"), "DATE_TIME");
  add("dataCompetencia", "GTE", edge(request.dataCompetenciaGte, "start"), "DATE_TIME");
  add("dataCompetencia", "LTE", edge(request.dataCompetenciaLte, "end"), "DATE_TIME");
  add("total", "GTE", request.totalGte as number);
  add("total", "LTE", request.totalLte as number);
  add("tomador.id", "EQUALS", request.tomadorId);
  return conditions;
}

/**
 * The request's own conditions stay and those made from its fields are added behind them.
 * Exported, so that a caller with a context gets the same list without the rule.
 */
export const listNotes = (context: Context, request: ListNfseRequestJson): NfseJson[] =>
  notes(context).list({
    ...request.filter,
    conditions: [...(request.filter?.conditions ?? []), ...conditionsOf(request)],
  });

/**
 * Adds the sent and the authorised XML to a copy of the note. The single read uses it, and the
 * list does not.
 */
const withXml = (context: Context, note: NfseJson): NfseJson => ({
  ...note,
  xmlLoteEnvio: xmlOf(context, note, "sent"),
  xmlAutorizacao: xmlOf(context, note),
});

// followMailed runs before the notes are read, so that the answer already shows what it may have
// changed.
rule(method.list, (request, context) => {
  followMailed(context);
  return { nfseList: listNotes(context, request) };
});
// The status is the situation without its prefix: SITUACAO_AUTORIZADA becomes AUTORIZADA. Of
// several rejections the first gives the message.
rule(method.get, ({ id = "" }, context) => {
  followMailed(context);
  const nfse = withXml(context, notes(context).get(id));
  return { id, nfse, status: nfse.situacao?.replace("SITUACAO_", ""), mensagem: nfse.rejeicoes?.[0]?.mensagem };
});
// Only the header fields and the services are taken from the request; everything else about a new
// note is left to makeNote.
rule(method.create, ({ nfse = {} }, context) => ({
  nfse: makeNote(context, { ...headerOf(nfse), servicos: nfse.servicos }),
}));
// The id of the path wins over the one in the note. The mask limits what changes, then the header
// is applied, and inRegimeOfMonth gets the old note beside the new one to see what moved.
rule(method.update, ({ id, nfse = {}, updateMask }, context) => ({
  nfse: changeNote(context, id || nfse.id, (note) =>
    inRegimeOfMonth(context, withHeader(note, changed(NfseSchema, note, nfse, updateMask)), note),
  ),
}));
rule(method.delete, ({ id = "", hard }, context) =>
  context.transaction(() => {
    // Uses find and not get, because a repeated delete has to end quietly where get would fail.
    const note = notes(context).find(id);
    // Deleted already, by an earlier call.
    if (!note) return {};
    // The order matters: first the note must still be open, then the orders are told while it
    // exists, and only then is it deleted. A failure in any step undoes the whole transaction.
    demandOpen(note);
    tellOrders(context, note, { isDeleted: true });
    notes(context).delete(id, hard);
    return {};
  }),
);

/** Copies a note with the company's current terms, and the customer's current address. */
rule(method.clone, ({ id = "" }, context) => {
  // What is set to undefined below is not copied, so makeNote decides it from the company's
  // present settings. Lines lose their id and their link to the sale's item, because the copy is a
  // new work and must not count as a note of the old sale.
  const first = notes(context).get(id);
  const header = headerOf(first);
  const person = first.tomador?.id ? context.records(PersonSchema).find(first.tomador.id) : undefined;
  const isMei = header.regimeEspecial === "REGIME_ESPECIAL_MEI";
  return {
    nfse: makeNote(context, {
      ...header,
      dataCompetencia: undefined,
      serie: undefined,
      optanteSimplesNacional: undefined,
      regApTribSn: undefined,
      aliquotaSimplesNacional: undefined,
      numeroNotaSubstituta: undefined,
      regimeEspecial: isMei ? undefined : header.regimeEspecial,
      // Under other tax regimes, IBS and CBS are compulsory, and not a choice to copy.
      ibsCbsHabilitado: isMei || header.optanteSimplesNacional ? header.ibsCbsHabilitado : undefined,
      tomador: person ? customerOf(person) : header.tomador,
      servicos: first.servicos?.map((item) => ({ ...item, id: "", vendaItemId: "" })),
    }),
  };
});

// --- Services

function placeOf(rows: readonly ServicoItemJson[], id = ""): number {
  // findIndex gives -1 when the line is gone, and rows.with would then replace the last line.
  // Hence the error.
  const place = rows.findIndex((row) => row.id === id);
  if (place < 0) throw notFound("Este serviço não está mais na nota. Outra pessoa pode tê-lo excluído.");
  return place;
}

rule(method.addServico, ({ nfseId, servico = {} }, context) => {
  // The page sends the line's id, so that a retry adds no second one.
  const id = servico.id || newId();
  // A line with the same id is replaced where it stands, and an unknown one is appended. Sending
  // the same line twice thus leaves one.
  return {
    nfse: changeNote(context, nfseId, (note) => {
      const { servicos = [] } = note;
      const item = completed(context, { ...servico, id });
      return {
        ...note,
        servicos: servicos.some((row) => row.id === id)
          ? servicos.map((row) => (row.id === id ? item : row))
          : [...servicos, item],
      };
    }),
  };
});
rule(method.updateServico, ({ nfseId, id, servico = {}, seen }, context) => {
  // With seen, the change is merged with what a colleague saved meanwhile; without it, the
  // request's line wins. The link to the sale's item is always taken from the stored line, never
  // from the request.
  const nfse = changeNote(context, nfseId, (note) => {
    const rows = note.servicos ?? [];
    const place = placeOf(rows, id);
    const now = rows[place]!;
    const joined = seen ? joinChanges(seen, servico, now) : servico;
    return { ...note, servicos: rows.with(place, completed(context, { ...joined, id, vendaItemId: now.vendaItemId })) };
  });
  return { nfse, servico: nfse.servicos!.find((row) => row.id === id) };
});
rule(method.deleteServico, ({ nfseId, id }, context) =>
  context.transaction(() => {
    // Read before the change, since afterwards the line and its code are gone from the note.
    const removed = notes(context)
      .get(nfseId ?? "")
      .servicos?.find((row) => row.id === id);
    const nfse = changeNote(context, nfseId, (note) => ({
      ...note,
      servicos: note.servicos?.filter((row) => row.id !== id),
    }));
    // A removed service of a sale gets a note of its own, if its code differs from those of the remaining services.
    const code = removed?.codigoTributacaoNacional;
    // Needs at least one remaining line, none of which shares the removed code. When the last line
    // goes, length is 0 and no further note is made.
    const isOther = nfse.servicos?.length && nfse.servicos.every((row) => row.codigoTributacaoNacional !== code);
    if (removed?.vendaItemId && code && isOther) notesFromOrders(context, { ids: ordersOf(nfse) });
    return { result: "ok", nfse };
  }),
);

// --- Sending to the city hall

/** Customer and prices of a note, for comparing what the user has seen. */
const contentsOf = ({ tomador, servicos, descontoGeral }: NfseJson) => ({
  customer: [tomador?.nome, tomador?.cpfCnpj],
  services: servicos?.map((item) => [
    item.servicoNome,
    item.quantidade,
    item.valorUnitario,
    item.descontoIncondicional,
  ]),
  descontoGeral,
});

// Saves, checks and sends, in that order. Creating needs a permission of its own, demanded only
// when the request has no id. A request with an id and no dataCompetencia, such as { id }, is
// taken as sent without a form, so nothing is saved. The twin question is skipped when maisUma
// says that the user has answered it. The note is read again for it, because the form may just
// have changed it.
rule(method.emitir, async ({ nfse = {}, maisUma }, context) => {
  if (!nfse.id) context.demand("fiscal.nfse.cria");
  const stored = nfse.id
    ? notes(context).get(nfse.id)
    : makeNote(context, { ...headerOf(nfse), servicos: nfse.servicos });
  // Save unsaved changes of the form first. A note that was sent already is only queried.
  if (nfse.id && mayChange(stored) && nfse.dataCompetencia) {
    const now = `${stored.tomador?.nome || "ninguém"}, ${formataDinheiro(stored.total)}`;
    if (demandSeen(stored, nfse, contentsOf, { what: "A nota", now }))
      changeNote(context, nfse.id, (note) => inRegimeOfMonth(context, withHeader(note, nfse), note));
  }
  if (!maisUma) demandNoTwin(context, notes(context).get(stored.id!));
  return { nfse: withXml(context, await issueNote(context, stored.id!)) };
});

/** Queries the city hall. If it does not answer, the note stays as it is. */
async function asked(context: Context, id: string): Promise<{ nfse: NfseJson; isSilent: boolean }> {
  // Only a missing answer is turned into a flag. Every other error goes on to the caller.
  try {
    return { nfse: await followUp(context, id), isSilent: false };
  } catch (error) {
    if (!(error instanceof NoAnswer)) throw error;
    return { nfse: notes(context).get(id), isSilent: true };
  }
}
const SILENT = "A prefeitura ainda não respondeu. O sistema continua consultando.";

rule(method.consulta, async ({ id = "" }, context) => {
  const { nfse, isSilent } = await asked(context, id);
  return { mensagem: isSilent ? SILENT : (nfse.rejeicoes?.[0]?.mensagem ?? ""), nfse: withXml(context, nfse) };
});

// The id comes before the protocol in finding the note. If both are given they must belong
// together; otherwise the user would read the state of a note he did not ask about.
rule(method.consultarLote, async ({ id = "", protocolo = "" }, context) => {
  const match = { "rps.protocolo": protocolo };
  const note = id ? notes(context).get(id) : protocolo ? notes(context).first({ match }) : undefined;
  if (!note) throw invalid("Informe a nota ou o protocolo do lote.", "protocolo");
  if (protocolo && note.rps?.protocolo !== protocolo)
    throw invalid(`O protocolo não é o da ${labelOf(note)}.`, "protocolo");
  const { nfse, isSilent } = await asked(context, note.id!);
  // Silence comes first in the list, followed by the rejections stored on the note, each with the
  // provider's own code.
  const mensagensErro = [
    ...(isSilent ? [{ codigo: "CODIGO_CONSULTA_LOTE_NAO_PROCESSADO" as const, mensagem: SILENT }] : []),
    ...(nfse.rejeicoes ?? []).map(({ codigo, mensagem, correcao }) => ({
      codigo: "CODIGO_CONSULTA_LOTE_PROCESSADO_COM_ERRO" as const,
      codigoProvedor: codigo,
      mensagem,
      correcao,
    })),
  ];
  return { nfse: [withXml(context, nfse)], mensagensErro };
});

rule(method.cancelar, async ({ id = "", codigoCancelamento, motivoCancelamento }, context) => ({
  nfse: await cancelNote(context, id, codigoCancelamento, motivoCancelamento),
}));

rule(method.substituir, async ({ nfseIdOriginal = "", novaNfse, codigoMotivo, descricaoMotivo }, context) => {
  if (!novaNfse) throw invalid("Informe a nova nota.", "novaNfse");
  const { original, next } = await replaceNote(context, {
    id: nfseIdOriginal,
    contents: { ...headerOf(novaNfse), servicos: novaNfse.servicos },
    codigo: codigoMotivo,
    motivo: descricaoMotivo,
  });
  // A new note still in process leaves the old one valid, and the message says so. Otherwise
  // replacementNews compares both.
  const mensagem =
    next.situacao === "SITUACAO_PROCESSANDO"
      ? "A prefeitura ainda não respondeu. A nota atual vale até que a nova seja autorizada."
      : replacementNews(context, original, next);
  return { nfseOriginal: original, nfseNova: next, mensagem };
});

rule(method.explainRejection, ({ id = "", aiIntegrationId }, context) => {
  const note = notes(context).get(id);
  // Takes the last rejection, while the reading rules show the first.
  return explain(context, `A ${labelOf(note)}`, note.rejeicoes?.at(-1), aiIntegrationId);
});

/**
 * Limits the names, not the count: with 80 such services the answer says 80 and names 50.
 */
const MOST_NAMED = 50;
rule(method.getServicosSemCodigo, (_request, context) => {
  const services = context.records(ServicoSchema);
  const conditions: FilterConditionJson[] = [
    { fieldName: "tributacao.codigoServicoCodigo", operator: "NULL" },
    { fieldName: "situacao", operator: "EQUALS", value: "INATIVO", not: true },
  ];
  const list = services.list({ conditions, orderBy: [{ fieldName: "nome" }], limit: MOST_NAMED });
  return { quantidade: services.count({ conditions }), servicos: list.map(({ id, nome }) => ({ id, nome })) };
});

// A list by contract, but it holds the one city that was asked for, or nothing.
rule(method.getCidadesSuportadas, ({ codigoMunicipio }, context) => {
  const city = supportedCity(context, codigoMunicipio);
  return { cidades: city ? [city] : [] };
});
