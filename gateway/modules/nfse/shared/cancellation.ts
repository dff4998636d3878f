/** Cancels and replaces authorised notes of services. */
import type { CodigoCancelamentoJson, NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import type { CodigoMotivoSubstituicaoJson } from "#schema/nfse/service_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { situationLabel } from "../../../../src/modules/nfse/shared/situations.ts";
import { withLineKeys } from "../../../../src/modules/orders/shared/lineKeys.ts";
import type { Context } from "../../../core/context.ts";
import { defineSteps } from "../../../core/dispatch.ts";
import { invalid } from "../../../core/errors.ts";
import { demandReason } from "../../nfe/shared/cancellation.ts";
import { orderOrigin, ordersOf } from "../../nfe/shared/noteSales.ts";
import { orders } from "../../orders/shared/orders.ts";
import { signerOf } from "../../settings/shared/installedCertificate.ts";
import { cityHall, type CityHallRequest, type CityHallVerdict } from "./cityHall.ts";
import { afterDecision, beforeSending, issueNote } from "./emission.ts";
import { computed, keepNote, labelOf, makeNote, notes, withHeader, completed } from "./notes.ts";
import { tellOrders } from "./orders.ts";

/**
 * Codes as the city hall expects them. The table also validates: `cancelNote` refuses a reason
 * whose entry here is falsy.
 */
const cancellationCodes: Readonly<Record<CodigoCancelamentoJson, string>> = {
  CODIGO_CANCELAMENTO_NAO_ESPECIFICADO: "",
  CODIGO_CANCELAMENTO_ERRO_EMISSAO: "1",
  CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO: "2",
  CODIGO_CANCELAMENTO_OUTROS: "9",
};

type Reason = { codigo: CodigoCancelamentoJson; motivo: string };

/**
 * `verb` is the participle that ends the message, so it must agree with the feminine "nota".
 */
function demandAuthorised(note: NfseJson, verb: string): void {
  if (note.situacao !== "SITUACAO_AUTORIZADA")
    throw invalid(`A ${labelOf(note)} está ${situationLabel(note.situacao)}. Só uma nota AUTORIZADA pode ser ${verb}.`);
}

/**
 * `start` checks the note and builds the request, and `settle` applies the verdict. `cancelNote`
 * runs them against the city hall, `rehearseCancellation` with a verdict made up locally.
 */
const steps = defineSteps<NfseJson, Reason, CityHallRequest, CityHallVerdict>({
  name: "gateway.NfseCancellation",
  counterpart: cityHall,
  find: (context, id) => notes(context).get(id),
  // The key depends on the note alone, so a retry with another reason still counts as the same
  // cancellation.
  idempotencyKeyOf: ({ chaveAcesso }) => `cancelamento ${chaveAcesso}`,
  start(context, note, { codigo, motivo }) {
    // Repeats the check of `cancelNote`, because a rehearsal does not pass through that function.
    demandAuthorised(note, "cancelada");
    // Check the certificate before the city hall is called.
    signerOf(context);
    // If the city hall authorises the replacement, `takePlace` marks this note as replaced,
    // whatever its state is by then. A cancellation must not run beside that. A replacement that
    // is only a draft or was rejected does not block.
    if (replacementOf(context, note.id!)?.situacao === "SITUACAO_PROCESSANDO")
      throw invalid(`A ${labelOf(note)} está sendo substituída. Espere a resposta da prefeitura.`);
    // The request carries the city hall's code, such as "9" for CODIGO_CANCELAMENTO_OUTROS, while
    // `settle` stores the name from the schema.
    return { kind: "cancel", chave: note.chaveAcesso!, codigo: cancellationCodes[codigo], motivo };
  },
  // The time of the cancellation is the one in the verdict, not the moment when the answer is
  // processed.
  settle(context, note, { codigo, motivo }, { at: dataHora }) {
    const cancelamento = { codigo, motivo, dataHora };
    const cancelled: NfseJson = { ...note, situacao: "SITUACAO_CANCELADA", cancelamento };
    return tellOrders(context, keepNote(context, cancelled, { version: true }));
  },
  busy: (note) => `O cancelamento da ${labelOf(note)} ainda espera a resposta da prefeitura.`,
  silent:
    "A prefeitura não respondeu ao cancelamento. Tente novamente em alguns instantes: ele não é feito duas vezes.",
  refusal: ({ code, text }) => `${code}: ${text}`,
});

export const { settleAll: settleCancellations } = steps;

/** Dry run of a cancellation: makes all checks and the changes that follow, which the caller rolls back. */
export function rehearseCancellation(context: Context, id: string, motivo: string): void {
  // `settle` reads only `at` from the verdict, so the other members can stay blank. If it starts
  // to use another one, fill it here too.
  const verdict = { numero: "", chave: "", codigoVerificacao: "", at: new Date().toISOString(), url: "", xml: "" };
  steps.rehearse(context, id, { codigo: "CODIGO_CANCELAMENTO_SERVICO_NAO_PRESTADO", motivo }, verdict);
}

/** Cancels a note at the city hall. A retry after a lost answer continues. */
export async function cancelNote(
  context: Context,
  id: string,
  codigo: CodigoCancelamentoJson | undefined,
  reason?: string,
): Promise<NfseJson> {
  const note = notes(context).get(id);
  // Must come before `demandAuthorised`, which would throw for a cancelled note. This way a
  // repeated request gets the note back instead of an error.
  if (note.situacao === "SITUACAO_CANCELADA") return note;
  demandAuthorised(note, "cancelada");
  if (!codigo || !cancellationCodes[codigo]) throw invalid("Escolha o motivo do cancelamento.", "codigoCancelamento");
  return steps.take(context, id, { codigo, motivo: demandReason(reason, "motivoCancelamento") });
}

// --- Replacing a note

const replacementCodes: Readonly<Record<CodigoMotivoSubstituicaoJson, string>> = {
  CODIGO_MOTIVO_SUBSTITUICAO_NAO_ESPECIFICADO: "",
  CODIGO_MOTIVO_SUBSTITUICAO_DESENQUADRAMENTO_SIMPLES: "01",
  CODIGO_MOTIVO_SUBSTITUICAO_ENQUADRAMENTO_SIMPLES: "02",
  CODIGO_MOTIVO_SUBSTITUICAO_INCLUSAO_IMUNIDADE_ISENCAO: "03",
  CODIGO_MOTIVO_SUBSTITUICAO_EXCLUSAO_IMUNIDADE_ISENCAO: "04",
  CODIGO_MOTIVO_SUBSTITUICAO_REJEICAO_TOMADOR: "05",
  CODIGO_MOTIVO_SUBSTITUICAO_OUTROS: "99",
};

/** An existing replacement of the note, which a second try corrects instead of creating another. */
const replacementOf = (context: Context, id: string): NfseJson | undefined =>
  notes(context).first({
    match: {
      "notaSubstituta.nfseIdSubstituida": id,
      situacao: ["SITUACAO_DIGITADA", "SITUACAO_INCONSISTENTE", "SITUACAO_REJEITADA", "SITUACAO_PROCESSANDO"],
    },
  });

/**
 * Counterpart of the check in `start` above: a replacement cannot begin while a cancellation of
 * the original is still open, and a cancellation cannot begin while the replacement is being
 * decided.
 */
function demandReplaceable(context: Context, original: NfseJson): void {
  demandAuthorised(original, "substituída");
  steps.demandNone(context, original.id!);
}

/** A rejected replacement can also be sent from its own page: check that the original can still be replaced. */
beforeSending((context, { notaSubstituta: { eSubstituidora, nfseIdSubstituida = "" } = {} }) => {
  // Ordinary notes have no `notaSubstituta`; the defaults let them pass without a lookup. An
  // original that is not found is not checked either.
  const original = eSubstituidora ? notes(context).find(nfseIdSubstituida) : undefined;
  if (original) demandReplaceable(context, original);
});

interface Replacing {
  id: string;
  /** Content of the new note; number, state and key are its own. */
  contents: NfseJson;
  /**
   * Optional so that `replaceNote` can refuse a missing code with a message that names the field.
   */
  codigo?: CodigoMotivoSubstituicaoJson;
  motivo?: string;
}

/** Members in which a customer would notice a difference between two notes. */
const facts = ({ total, impostos, tomador, dataCompetencia, obs, servicos = [] }: NfseJson): string =>
  JSON.stringify([
    total,
    impostos?.valorLiquido,
    tomador?.nome,
    tomador?.cpfCnpj,
    dayOf(dataCompetencia!),
    obs ?? "",
    servicos.map((item) => [
      item.servicoNome,
      item.quantidade,
      item.valorUnitario,
      item.codigoTributacaoNacional,
      item.obs ?? "",
    ]),
  ]);

/** The sales that the new note still bears. A service that was typed anew may be of any. */
function origensLeft(context: Context, original: NfseJson, servicos: readonly ServicoItemJson[] = []): string[] {
  const { origens = [] } = original;
  // Lines of sale that the new note names. A service without one adds the empty entry tested next.
  const named = new Set(servicos.map(({ vendaItemId }) => vendaItemId || ""));
  // A single service without a line could belong to any of the sales, so none of them can be ruled
  // out.
  if (named.has("")) return origens;
  const taken = new Set(original.servicos?.flatMap(({ vendaItemId }) => vendaItemId || []));
  // A sale is dropped only if the original billed at least one of its lines and the new note names
  // none. Say the original bills lines a1 and a2 of sale A and b1 of sale B: when only a2 remains,
  // A stays and B goes. A sale that is no longer found yields nothing here, so its origin is kept.
  const gone = withLineKeys(ordersOf(original).flatMap((id) => orders(context).find(id) ?? [])).flatMap((sale) => {
    const lines = [...(sale.servicos ?? []), ...(sale.produtos ?? [])].map(({ id = "" }) => id);
    return lines.some((id) => taken.has(id)) && !lines.some((id) => named.has(id)) ? orderOrigin(sale.id!) : [];
  });
  return origens.filter((origem) => !gone.includes(origem));
}

/**
 * Prepares the replacement in a transaction and sends it afterwards. The transaction yields one of
 * four notes: the one already being decided, the one already authorised by an earlier try, a
 * corrected earlier attempt or a new note.
 */
export async function replaceNote(
  context: Context,
  { id, contents, codigo, motivo }: Replacing,
): Promise<{ original: NfseJson; next: NfseJson }> {
  const reason = demandReason(motivo, "descricaoMotivo");
  if (!codigo || !replacementCodes[codigo]) throw invalid("Escolha o motivo da substituição.", "codigoMotivo");
  // Ends before the city hall is called, so the prepared note stays stored if sending fails, and
  // the next try finds it through `replacementOf`.
  const next = context.transaction(() => {
    const original = notes(context).get(id);
    const begun = replacementOf(context, id);
    // The ids of the lines are cleared because these lines belong to another note than the one
    // they were copied from.
    const servicos = contents.servicos?.map((item) => completed(context, { ...item, id: "" }));
    if (begun?.situacao === "SITUACAO_PROCESSANDO") {
      // Tells a retry from a changed request: the new contents are computed on top of the sent
      // note and compared by `facts`. If they are equal, the sent note is returned and `issueNote`
      // asks for its answer; otherwise it is too late to change it.
      if (facts(computed(context, { ...withHeader(begun, contents), servicos })) === facts(begun)) return begun;
      throw invalid(
        `A nova nota já está na prefeitura, no valor de ${formataDinheiro(begun.total)}, e não muda mais. Espere a resposta; depois, ela mesma pode ser substituída.`,
      );
    }
    // The replacement may exist already, after a lost answer.
    const made =
      original.situacao === "SITUACAO_SUBSTITUIDA"
        ? notes(context).find(original.notaSubstituida?.nfseIdSubstituta ?? "")
        : undefined;
    // Must precede `demandReplaceable`, which refuses an original that is already replaced. With
    // different contents the code falls through to that refusal.
    if (made && facts(computed(context, { ...withHeader(made, contents), servicos })) === facts(made)) return made;
    demandReplaceable(context, original);
    const notaSubstituta: NfseJson["notaSubstituta"] = {
      eSubstituidora: true,
      nfseIdSubstituida: id,
      numeroNfseSubstituida: original.numero,
      chaveNotaSubstituida: original.chaveAcesso,
      motivoSubstituicao: reason,
      codigoMotivo: replacementCodes[codigo],
    };
    const origens = origensLeft(context, original, servicos);
    if (!begun) return makeNote(context, { ...contents, servicos, notaSubstituta, origens }, original);
    // An earlier attempt that is a draft, inconsistent or rejected is corrected in place, so
    // failed tries do not pile up as separate notes.
    return keepNote(context, computed(context, { ...withHeader(begun, contents), notaSubstituta, servicos, origens }));
  });
  // A replacement authorised by an earlier try is not sent again. `issueNote` throws on a
  // rejection, so the return below is reached only with an authorised or undecided note.
  const issued = next.situacao === "SITUACAO_AUTORIZADA" ? next : await issueNote(context, next.id!);
  // The original is read anew because an authorisation has changed its state and links in the
  // meantime.
  return { original: notes(context).get(id), next: issued };
}

/** Marks the original as replaced, and links both notes. Sales that the new one leaves out have no note any more. */
export function takePlace(context: Context, note: NfseJson, original: NfseJson): void {
  // The date comes from `rps`, where the emission stores the time of the answer before it calls
  // its followers.
  const notaSubstituida = {
    nfseIdSubstituta: note.id,
    chaveNfseSubstituta: note.chaveAcesso,
    numeroNfseSubstituta: note.numero,
    dataSubstituicao: note.rps?.dataHoraProcessamento,
  };
  const replaced: NfseJson = { ...original, situacao: "SITUACAO_SUBSTITUIDA", notaSubstituida };
  const kept = keepNote(context, replaced, { version: true });
  // If the original covers sales 12 and 13 and the new note only 12, just 13 is told here. Sale 12
  // hears from the new note itself, when the emission settles it.
  const sales = ordersOf(original).filter((id) => !ordersOf(note).includes(id));
  if (sales.length) tellOrders(context, kept, { sales });
}

// Runs while the emission settles the new note and before that note is stored, so use the `note`
// passed in rather than reading it again. A rejected replacement leaves the original as it was.
afterDecision((context, note) => {
  const { eSubstituidora, nfseIdSubstituida = "" } = note.notaSubstituta ?? {};
  const original =
    eSubstituidora && note.situacao === "SITUACAO_AUTORIZADA" ? notes(context).find(nfseIdSubstituida) : undefined;
  if (original) takePlace(context, note, original);
});
