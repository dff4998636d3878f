/** Issues, corrects and cancels bills of lading at the authority, each only once. */
import type { CteJson } from "#schema/cte/cte_pb.js";
import { MdfeSchema } from "#schema/mdfe/mdfe_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { STATE, stateOf, SUBSTITUTE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { defineDispatch, defineSteps } from "../../core/dispatch.ts";
import { inconsistent, invalid, rejected } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import type { XmlObject } from "../../core/xml.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { keepXml, readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { rejection } from "../nfe/shared/anyDocument.ts";
import { findSigner, proofSigner, signerOf } from "../settings/shared/installedCertificate.ts";
import { ladingAuthority, judgeLading, type LadingRequest } from "./ladingAuthority.ts";
import { ladingFaults } from "./ladingChecks.ts";
import { CTE, signedLading } from "./ladingDocument.ts";
import { demandAuthorised, keepLading, labelOf, ladings, outsiderOf, presentLading, successorsOf } from "./ladings.ts";
import { tellLate } from "./late.ts";
import { eventXml, keyOf, text, withProtocol, type Verdict } from "./layout.ts";
import { afterRefusal, nextNumber } from "./shared/numbers.ts";
import { unfitNotes } from "./travelling.ts";

/**
 * The files are kept by access key, one kind beside the other. Callers take an empty result to
 * mean that no such file is kept.
 */
export const xmlOf = (
  { store, orgId }: Context,
  { chave = "" }: CteJson,
  kind: "sent" | "authorised" | "cancelled" | "received" = "authorised",
): string => readXmlFile(store, orgId, kind, chave);

/** Refuses with a list of everything that is missing. */
export function demandNone(faults: readonly string[]): void {
  // An empty list passes in silence, so callers can hand over the joined results of several
  // checks.
  if (faults.length) throw inconsistent(faults);
}

/**
 * Returning the empty list drops a row, since flatMap joins what it gets; a match adds its key.
 */
const keysOf = ({ documentosReferenciados = [] }: CteJson, model: string): string[] =>
  documentosReferenciados.flatMap(({ chave = "", modelo }) => (modelo === model ? chave : []));

/** Refuses to replace a freight twice, or to add to one that was cancelled or replaced. */
function demandStanding(context: Context, cte: CteJson, chave: string): void {
  const original = ladings(context).first({ match: { chave } });
  // A key that is not among this company's records cannot be judged here, so it passes.
  if (!original) return;
  demandAuthorised(original, cte.tipoCte === SUBSTITUTE ? "substituído" : "complementado");
  // The bill itself is left out of the search. Otherwise a second attempt at a refused substitute
  // would find itself as the earlier one.
  const other = successorsOf(context, [chave], [SUBSTITUTE]).find(({ id }) => id !== cte.id);
  if (other)
    throw invalid(
      `O ${labelOf(original)} já foi substituído pelo ${labelOf(other)}. Refira-se a este, na aba Documentos.`,
    );
}

/** Whether somebody else pays than for the freight that this one replaces: the authority takes that only where it is said. */
function hasOtherPayer(context: Context, cte: CteJson): boolean {
  if (cte.tipoCte !== SUBSTITUTE) return false;
  // If the original is not among the records, the answer is false and the XML says nothing of a
  // change of payer.
  const original = ladings(context).first({ match: { chave: keysOf(cte, noteKinds.cte.model) } });
  return Boolean(original) && onlyCpfCnpj(original!.tomador?.documento) !== onlyCpfCnpj(cte.tomador?.documento);
}

/**
 * Turns a typed or refused bill into a pending one with number, key and signed XML. The order
 * matters: all checks come before the number, and the XML is kept before the record turns pending,
 * because requestOf reads it from there.
 */
function start(context: Context, id: string, at = new Date().toISOString()): CteJson {
  const stored = ladings(context).get(id);
  // A bill that is under way or finished comes back untouched. A second click thus gets no new
  // number, key or XML.
  if (stored.situacao === STATE.pending || stored.situacao === STATE.authorised || stored.situacao === STATE.cancelled)
    return stored;
  const issuer = issuerOf(context);
  const signer = findSigner(context);
  // The time of issue is set anew at each attempt, and the checks and the XML both use this same
  // value.
  const cte = { ...presentLading(context, stored, stored), dataEmissao: at };
  const outsider = outsiderOf(context, cte);
  // Throws before nextNumber is called, so a bill with faults uses up no number. It also ensures
  // that there is a signer, as a missing certificate is one of the faults.
  demandNone([
    ...ladingFaults(cte, issuer, Boolean(signer), outsider),
    ...unfitNotes(context, keysOf(cte, noteKinds.nfe.model), "CT-e"),
  ]);
  for (const key of keysOf(cte, noteKinds.cte.model)) demandStanding(context, cte, key);
  // An empty series or 0 becomes 1.
  const serie = Number(cte.serie) || 1;
  // A number that the record already has is used again, so a further attempt leaves no gap. Only a
  // record without one draws the next of its series.
  const numero = Number(cte.numero) || nextNumber(context, "cteConfig", serie);
  const chave = keyOf(issuer, { model: noteKinds.cte.model, series: serie, number: numero, at, before: stored.chave });
  const ready: CteJson = { ...cte, serie, numero, chave, situacao: STATE.pending };
  // Signed once and kept. What is sent later is read from this file and not built again, so a
  // repeat carries the same document.
  keepXml(
    context.store,
    context.orgId,
    "sent",
    chave,
    signedLading(ready, issuer, signer!, { outsider, isAnother: hasOtherPayer(context, ready) }),
  );
  return keepLading(context, ready, { version: true });
}

function keepAuthorised(context: Context, cte: CteJson, verdict: Verdict): void {
  const [{ chave = "" }, sent] = [cte, xmlOf(context, cte, "sent")];
  // The authorised file is the sent XML joined with the protocol, so without the sent one there is
  // nothing to keep.
  if (sent) keepXml(context.store, context.orgId, "authorised", chave, withProtocol(sent, CTE, chave, verdict));
}

/**
 * The path of an issue: start makes the bill pending, requestOf reads its kept XML, and settle
 * makes it authorised or rejected. If the request never reached the authority, withoutAnswer takes
 * it back to where it can be sent again.
 */
const dispatch = defineDispatch<CteJson, LadingRequest, Verdict>({
  name: "gateway.Transport.cte",
  counterpart: () => ladingAuthority,
  find: (context, id) => ladings(context).get(id),
  isPending: ({ situacao }) => situacao === STATE.pending,
  start,
  // The access key names one document, so a repeated request with it is recognised as the same
  // issue.
  idempotencyKeyOf: ({ chave = "" }) => chave,
  requestOf: (context, cte) => ({ kind: "lading", xml: xmlOf(context, cte, "sent"), at: cte.dataEmissao }),
  settle(context, cte, { answer, refused }) {
    if (refused) {
      // What afterRefusal returns as left is spread over the record below and so wins over the old
      // values.
      const { text, left } = afterRefusal(refused, cte.numero);
      // Added at the end: issueLading and tellLate read the last entry as the current refusal.
      const rejeicoes = [...(cte.rejeicoes ?? []), rejection(refused.code, text)];
      return keepLading(context, { ...cte, ...left, situacao: STATE.rejected, rejeicoes }, { version: true });
    }
    keepAuthorised(context, cte, answer);
    // Success empties the list of refusals, so an old one is not shown on an authorised bill.
    return keepLading(
      context,
      { ...cte, situacao: STATE.authorised, protocolo: answer.protocol, rejeicoes: [] },
      { version: true },
    );
  },
  proof: {
    // An authorised record without its authorised XML has lost its proof. The keep function beside
    // it can write the file again from the sent XML and the verdict.
    isLost: (context, { situacao, ...cte }) => situacao === STATE.authorised && !xmlOf(context, cte),
    keep: keepAuthorised,
  },
  // Only an unseen request sets the bill back: to rejected if it has earlier refusals, otherwise
  // to typed. Number and key stay in the record, so the next attempt goes out with the same
  // number. In any other case the bill stays pending, since the authority may have it.
  withoutAnswer: (context, cte, isUnseen) =>
    isUnseen ? keepLading(context, { ...cte, situacao: cte.rejeicoes?.length ? STATE.rejected : STATE.typed }) : cte,
  tellLate(context, cte, userId) {
    // The empty object covers the bills that were not refused: both fields are then undefined, and
    // the message carries an empty refusal.
    const { cstat, mensagem } = (cte.situacao === STATE.rejected && cte.rejeicoes?.at(-1)) || {};
    tellLate(context, userId, {
      label: labelOf(cte),
      page: `/cte?id=${cte.id}`,
      sentAt: cte.dataEmissao,
      refusal: cstat ? `${cstat}: ${mensagem}` : "",
    });
  },
});

export const { followUp, settleAll: settleLadings } = dispatch;
const DOWN = "A SEFAZ está fora do ar. O CT-e não foi enviado: tente de novo em alguns minutos.";

/** Issues a bill of lading, and returns its record. A rejection is thrown with its code and text. */
export async function issueLading(context: Context, id: string): Promise<CteJson> {
  // The dispatch returns the record for each outcome, so its state decides here between an error
  // and a result. A bill that still waits for its answer is returned as pending, without an error.
  const cte = await dispatch.issue(context, id);
  if (cte.situacao === STATE.rejected) {
    const { cstat, mensagem } = cte.rejeicoes!.at(-1)!;
    throw rejected(cstat, mensagem);
  }
  // After an issue, typed means that withoutAnswer set the bill back, so trying again is harmless.
  if (cte.situacao === STATE.typed) throw invalid(DOWN);
  // start returns a cancelled bill unchanged, so the user must be told that nothing was issued.
  if (cte.situacao === STATE.cancelled)
    throw invalid(`O ${labelOf(cte)} está ${stateOf(cte.situacao)!.label.toUpperCase()}.`);
  return cte;
}

/** Issues sample data with a past date. */
export function issueSampleLading(context: Context, id: string, at: string): CteJson {
  // Started here first because only this call passes the past date. The bill is then pending, and
  // a further start would leave it as it is. The answer comes from judgeLading, called directly.
  context.transaction(() => start(context, id, at));
  return dispatch.issueAtOnce(context, id, (request) => judgeLading(context, request));
}

// --- After the issue

const CANCEL = "110111";
/**
 * Both event codes also begin the idempotency keys of the steps below.
 */
const CORRECT = "110110";
/** The authority's code for a cancellation after more than seven days. */
const TOO_LATE = "220";

/**
 * The type decides which fields exist. Only a correction carries a sequence, because a bill can
 * have several letters but one cancellation.
 */
type Step = { type: typeof CANCEL; motivo: string } | { type: typeof CORRECT; correcao: string; sequencia: number };

/**
 * Names what must be undone first. A letter of correction bars the cancellation for good, while a
 * successor or an open manifest can itself be cancelled before.
 */
function demandFree(context: Context, cte: CteJson): void {
  if (cte.correcoes?.length)
    throw invalid(`O ${labelOf(cte)} já foi corrigido, e por isso não pode mais ser cancelado.`);
  // Without a key an empty list is passed, so that no search for an undefined key is made.
  const [successor] = successorsOf(context, cte.chave ? [cte.chave] : []);
  if (successor)
    throw invalid(
      `O ${labelOf(cte)} foi ${successor.tipoCte === SUBSTITUTE ? "substituído" : "complementado"} pelo ${labelOf(successor)}. Cancele antes o ${labelOf(successor)}.`,
    );
  // Looks for the key in any unloading of a manifest that is authorised or still pending. One hit
  // is enough to refuse, hence the limit.
  const manifests = context.records(MdfeSchema).list({
    match: { situacao: ["AUTORIZADO", "PENDENTE"], "descarregamentos[*].ctes[*].chave": cte.chave },
    limit: 1,
  });
  if (manifests.length)
    throw invalid(
      `O ${labelOf(cte)} viaja no MDF-e ${manifests[0]!.numero}, que está em aberto. Encerre ou cancele o manifesto antes.`,
    );
}

function keepEvent(
  context: Context,
  { chave = "" }: CteJson,
  { type, sequence, detail }: { type: string; sequence: number; detail: XmlObject },
  verdict: Verdict,
): void {
  const signer = proofSigner(context);
  // Without a signer only the file is skipped. The callers still update the record, because the
  // authority has already registered the event.
  if (!signer) return;
  const event = { ...CTE, key: chave, type, sequence, author: issuerOf(context).cnpj, detail };
  // A cancellation happens once and takes the key as its name. Letters add their sequence, as in
  // "<key>-2", so a later one does not overwrite an earlier one.
  const [kind, name] =
    type === CANCEL ? (["cancelled", chave] as const) : (["corrected", `${chave}-${sequence}`] as const);
  keepXml(context.store, context.orgId, kind, name, eventXml(event, verdict, signer));
}

function cancelled(context: Context, cte: CteJson, motivo: string, verdict: Verdict): CteJson {
  // nProt is the protocol of the issue, which the event refers to. The protocol of the
  // cancellation itself comes from the verdict and goes into cancelamento.
  const detail = { evCancCTe: { descEvento: "Cancelamento", nProt: cte.protocolo, xJust: text(motivo, 255) } };
  keepEvent(context, cte, { type: CANCEL, sequence: 1, detail }, verdict);
  const cancelamento = { protocolo: verdict.protocol, motivo, dataHora: verdict.at };
  return keepLading(context, { ...cte, situacao: STATE.cancelled, cancelamento }, { version: true });
}

/** The law's own words, which every letter bears. */
const TERMS =
  "A Carta de Correcao e disciplinada pelo Art. 58-B do CONVENIO/SINIEF 06/89: Fica permitida a utilizacao de carta de correcao, " +
  "para regularizacao de erro ocorrido na emissao de documentos fiscais relativos a prestacao de servico de transporte, desde que " +
  "o erro nao esteja relacionado com: I - as variaveis que determinam o valor do imposto tais como: base de calculo, aliquota, " +
  "diferenca de preco, quantidade, valor da prestacao;II - a correcao de dados cadastrais que implique mudanca do emitente, " +
  "tomador, remetente ou do destinatario;III - a data de emissao ou de saida.";

function corrected(context: Context, cte: CteJson, correcao: string, sequencia: number, verdict: Verdict): CteJson {
  // Whatever the user corrects, the letter is sent as a change to the remarks, group compl and
  // field xObs, with his text as the new value.
  const infCorrecao = { grupoAlterado: "compl", campoAlterado: "xObs", valorAlterado: text(correcao, 500) };
  const detail = { evCCeCTe: { descEvento: "Carta de Correcao", infCorrecao, xCondUso: TERMS } };
  keepEvent(context, cte, { type: CORRECT, sequence: sequencia, detail }, verdict);
  // Appended last, because correctLading takes the final row for the letter in force and counts on
  // from its sequence.
  const row = { id: newId(), sequencia, correcao, protocolo: verdict.protocol, dataHora: verdict.at };
  return keepLading(context, { ...cte, correcoes: [...(cte.correcoes ?? []), row] }, { version: true });
}

/**
 * Cancellations and corrections share one course: start checks and builds the request, and settle
 * records the verdict by the type of the step.
 */
const steps = defineSteps<CteJson, Step, LadingRequest, Verdict>({
  name: "gateway.Transport.cteStep",
  counterpart: ladingAuthority,
  find: (context, id) => ladings(context).get(id),
  // The reason is no part of a cancellation's key, so a retry in other words is still the same
  // cancellation. A letter is known by its sequence and text together.
  idempotencyKeyOf: ({ chave }, step) =>
    step.type === CANCEL ? `${CANCEL} ${chave}` : `${CORRECT} ${chave} ${step.sequencia} ${step.correcao}`,
  start(context, cte, step) {
    // Checked here as well as in cancelLading and correctLading, because those read the record
    // before the step is taken.
    demandAuthorised(cte, step.type === CANCEL ? "cancelado" : "corrigido");
    // Check the certificate before the authority is called.
    signerOf(context);
    const key = cte.chave!;
    if (step.type === CORRECT) return { kind: "correct", key, text: step.correcao, sequence: step.sequencia };
    // Applies to cancellations only, as the correction has returned above. A bill with a successor
    // or on a manifest can still be corrected.
    demandFree(context, cte);
    return { kind: "cancel", key, text: step.motivo };
  },
  settle: (context, cte, step, verdict) =>
    step.type === CANCEL
      ? cancelled(context, cte, step.motivo, verdict)
      : corrected(context, cte, step.correcao, step.sequencia, verdict),
  busy: (cte, { type }) =>
    `${type === CANCEL ? "O cancelamento" : "A correção"} do ${labelOf(cte)} ainda espera a resposta da SEFAZ. Tente novamente em alguns instantes.`,
  refusal: ({ code, text }) =>
    `Rejeicao ${code}: ${text}${code === TOO_LATE ? ". Para corrigir o valor do frete, emita um CT-e de substituição." : ""}`,
  silent: "A SEFAZ não respondeu. Tente novamente em alguns instantes: nada é registrado duas vezes.",
  // With code 218 the record is kept as cancelled, without protocol or reason, since the answer
  // brings none to this place. For a cancellation that is the wished result and is returned. For a
  // correction undefined is returned, although the record has changed too, because the letter was
  // not accepted.
  endedElsewhere(context, cte, { type }, { code }) {
    if (code !== "218") return undefined;
    const ended = keepLading(context, { ...cte, situacao: STATE.cancelled }, { version: true });
    return type === CANCEL ? ended : undefined;
  },
});

export const { settleAll: settleLadingSteps } = steps;
/**
 * With no step under way the type is undefined, so the answer is false; a correction under way
 * gives false too.
 */
export const isLadingBeingCancelled = (context: Context, id?: string): boolean =>
  steps.underWay(context, id)?.type === CANCEL;

export async function cancelLading(context: Context, id: string, reason: string): Promise<CteJson> {
  const cte = ladings(context).get(id);
  // Cancelling twice gives the same record and no error, so a repeated click does no harm.
  if (cte.situacao === STATE.cancelled) return cte;
  demandAuthorised(cte, "cancelado");
  // Runs of spaces shrink to one before counting, so they cannot fill up the minimum: "erro   de
  // valor" becomes 13 characters and is refused.
  const motivo = reason.trim().replace(/\s+/g, " ");
  if (motivo.length < 15) throw invalid("O motivo deve ter de 15 a 120 caracteres.", "motivo");
  return steps.take(context, id, { type: CANCEL, motivo });
}

/** Sends a correction letter, which replaces the earlier ones. A retry with the same text is the same letter. */
export async function correctLading(context: Context, id: string, text: string): Promise<CteJson> {
  const cte = ladings(context).get(id);
  demandAuthorised(cte, "corrigido");
  const correcao = text.trim().replace(/\s+/g, " ");
  if (correcao.length < 15) throw invalid("Escreva a correção com 15 caracteres ou mais.", "correcao");
  const last = cte.correcoes?.at(-1);
  // Only the latest letter is compared. A text equal to an older one is a new letter, because it
  // replaces what came between.
  if (last?.correcao === correcao) return cte;
  // The first letter gets sequence 1, and after a last one with 2 comes 3.
  return steps.take(context, id, { type: CORRECT, correcao, sequencia: (last?.sequencia ?? 0) + 1 });
}
