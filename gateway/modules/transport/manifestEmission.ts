/** Issues, closes and cancels manifests at the authority, each only once. */
import { CteSchema, type TomadorJson } from "#schema/cte/cte_pb.js";
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { validaMdfe } from "../../../src/modules/transport/shared/manifestChecks.ts";
import { CONTINGENCY_EMISSION, NORMAL_EMISSION } from "../../../src/modules/transport/shared/manifestCodes.ts";
import { openManifest } from "../../../src/modules/transport/shared/manifestFields.ts";
import { documentsOf, authorityIssues } from "../../../src/modules/transport/shared/authorityRules.ts";
import type { Context } from "../../core/context.ts";
import { NoAnswer } from "../../core/counterparts.ts";
import { defineDispatch, defineSteps } from "../../core/dispatch.ts";
import { invalid, rejected } from "../../core/errors.ts";
import { demandReason } from "../nfe/shared/cancellation.ts";
import { issuerOf, type Issuer } from "../nfe/shared/issuer.ts";
import { keepXml, readXmlFile } from "../nfe/shared/xmlFiles.ts";
import { rejection } from "../nfe/shared/anyDocument.ts";
import { findSigner, proofSigner, signerOf } from "../settings/shared/installedCertificate.ts";
import { companyFaults } from "./ladingChecks.ts";
import { demandNone, isLadingBeingCancelled } from "./ladingEmission.ts";
import { tellLate } from "./late.ts";
import { eventXml, keyOf, text, withProtocol, type Verdict } from "./layout.ts";
import { judgeManifest, manifestAuthority, type ManifestRequest } from "./manifestAuthority.ts";
import { MDFE, signedManifest } from "./manifestDocument.ts";
import { completed, keepManifest, labelOf, manifests } from "./manifests.ts";
import { goodsFaults, withGoods } from "./goods.ts";
import { afterRefusal, nextNumber } from "./shared/numbers.ts";
import { unfitLadings, unfitNotes } from "./travelling.ts";

/**
 * Reads one of the XML files kept under the manifest's key. The callers in this module take an
 * empty result to mean that there is no such file.
 */
export const xmlOf = (
  { store, orgId }: Context,
  { chave = "" }: MdfeJson,
  kind: "sent" | "authorised" | "cancelled" | "received" = "authorised",
): string => readXmlFile(store, orgId, kind, chave);

/**
 * Messages about documents on board that can't travel on this manifest. The callback lets the
 * lading check ask whether a cancellation of that lading is under way, which the lading's own
 * module knows.
 */
function unfitOf(context: Context, mdfe: MdfeJson): string[] {
  const { nfes, ctes } = documentsOf(mdfe);
  return [
    ...unfitNotes(context, nfes, "manifesto"),
    ...unfitLadings(context, ctes, "manifesto", (id) => isLadingBeingCancelled(context, id)),
  ];
}

/** Who pays for the freights on board, each once. */
function customersOf(context: Context, mdfe: MdfeJson): TomadorJson[] {
  // A lading without a record here, or without a payer, adds nothing to the list.
  const payers = documentsOf(mdfe).ctes.flatMap(
    (chave) => context.records(CteSchema).first({ match: { chave } })?.tomador ?? [],
  );
  // The map is keyed by the cleaned document number, so a payer of several ladings appears once.
  // If the entries differ, the place of the first and the data of the last are kept. Payers
  // without a document number are dropped beforehand, or they would all share one key.
  return [
    ...new Map(payers.filter(({ documento }) => documento).map((one) => [onlyCpfCnpj(one.documento), one])).values(),
  ];
}

/**
 * Collects every fault instead of stopping at the first, so the user can correct them in one go.
 * Checks that pass give false, which the filter at the end removes.
 */
function faultsOf(mdfe: MdfeJson, issuer: Issuer, hasCertificate: boolean): string[] {
  const places = [...(mdfe.carregamentos ?? []), ...(mdfe.descarregamentos ?? [])];
  // The weight test is written as a negation so that a missing weight, which becomes NaN, is a
  // fault as well; a plain "<= 0" would let it through. A place counts only if it has a city name
  // but no code.
  return [
    ...companyFaults(issuer, hasCertificate),
    ...[...validaMdfe(mdfe), ...authorityIssues(mdfe, issuer.cnpj)].map(({ text }) => text),
    ...goodsFaults(mdfe, issuer),
    !(Number(mdfe.pesoBrutoTotal) > 0) && "Peso bruto total da carga não informado",
    (mdfe.modalidade || 1) !== 1 && "Este sistema emite MDF-e do modal rodoviário",
    ...places.map(
      ({ municipio, uf, municipioCodigo }) =>
        Boolean(municipio) &&
        !municipioCodigo &&
        `${municipio}/${uf} não está na lista de cidades. Escolha a cidade da lista`,
    ),
  ].filter((fault): fault is string => Boolean(fault));
}

/** A manifest issued in contingency keeps the key and time that are on the driver's paper. */
const printed = ({ chave = "", dataHoraEmissao }: MdfeJson) =>
  chave[34] === CONTINGENCY_EMISSION ? { chave, at: dataHoraEmissao } : undefined;

/**
 * Prepares a manifest for sending: checks it, fixes number, key and time, signs it and marks it
 * PENDENTE. The dispatch calls it for each issue, and issueSampleManifest calls it with a past
 * time.
 */
function start(context: Context, id: string, now = new Date().toISOString()): MdfeJson {
  const stored = manifests(context).get(id);
  // A manifest that is no longer open is returned untouched, so a second call can't give it a new
  // key or replace the XML already sent.
  if (!openManifest(stored.situacao)) return stored;
  const issuer = issuerOf(context);
  const signer = findSigner(context);
  const mdfe = completed(context, stored);
  // The checks come before nextNumber, so that a manifest refused here uses up no number. They
  // also cover a missing certificate, which the later use of the signer relies on.
  demandNone([...faultsOf(withGoods(context, mdfe, issuer), issuer, Boolean(signer)), ...unfitOf(context, mdfe)]);
  // Read from the stored record. If its key was made in contingency, key and time are both reused,
  // since a new time or number would contradict the printed paper.
  const paper = printed(stored);
  const at = paper?.at ?? now;
  const serie = Number(mdfe.serie) || 1;
  // A number already in the record is kept when the manifest is sent again; only a missing or zero
  // one is drawn from the series.
  const numero = Number(mdfe.numero) || nextNumber(context, "mdfeConfig", serie);
  // A key printed in contingency keeps that form of emission, even if the record's field was
  // changed afterwards, because the form is part of the key.
  const formaEmissao = paper ? CONTINGENCY_EMISSION : mdfe.formaEmissao || NORMAL_EMISSION;
  const chave =
    paper?.chave ??
    keyOf(issuer, {
      model: noteKinds.mdfe.model,
      series: serie,
      number: numero,
      at,
      emissionType: Number(formaEmissao),
      before: stored.chave,
    });
  // Everything the XML shows is also put in the record, so the two agree. PENDENTE is the state by
  // which the dispatch recognises a manifest waiting for its answer.
  const ready: MdfeJson = { ...mdfe, serie, numero, chave, formaEmissao, dataHoraEmissao: at, situacao: "PENDENTE" };
  // The signed XML is stored before the record changes, and requestOf later reads this file
  // instead of signing again. Goods are added for the XML and the checks only; the record is kept
  // without them.
  keepXml(
    context.store,
    context.orgId,
    "sent",
    chave,
    signedManifest(withGoods(context, ready, issuer), issuer, signer!, customersOf(context, ready)),
  );
  return keepManifest(context, ready);
}

/**
 * Joins the sent XML and the authority's protocol into the authorised file. It serves the normal
 * answer and also the repair of a lost file. Without the sent XML it does nothing.
 */
function keepAuthorised(context: Context, mdfe: MdfeJson, verdict: Verdict): void {
  const [{ chave = "" }, sent] = [mdfe, xmlOf(context, mdfe, "sent")];
  if (sent) keepXml(context.store, context.orgId, "authorised", chave, withProtocol(sent, MDFE, chave, verdict));
}

const dispatch = defineDispatch<MdfeJson, ManifestRequest, Verdict>({
  name: "gateway.Transport.mdfe",
  counterpart: () => manifestAuthority,
  find: (context, id) => manifests(context).get(id),
  isPending: ({ situacao }) => situacao === "PENDENTE",
  start,
  // The access key identifies the request, so sending the same manifest again counts as the same
  // request.
  idempotencyKeyOf: ({ chave = "" }) => chave,
  requestOf: (context, mdfe) => ({ kind: "manifest", xml: xmlOf(context, mdfe, "sent"), at: mdfe.dataHoraEmissao }),
  settle(context, mdfe, { answer, refused }) {
    if (refused) {
      // The fields in "left" are spread over the record after a refusal, and the rejection goes to
      // the end of the list. issueManifest and tellLate rely on that order when they read the last
      // entry.
      const { text, left } = afterRefusal(refused, mdfe.numero);
      const rejeicoes = [...(mdfe.rejeicoes ?? []), rejection(refused.code, text)];
      return keepManifest(context, { ...mdfe, ...left, situacao: "REJEITADO", rejeicoes });
    }
    // The file is written before the record gets its protocol. Success also empties the list of
    // earlier rejections.
    keepAuthorised(context, mdfe, answer);
    return keepManifest(context, {
      ...mdfe,
      situacao: "AUTORIZADO",
      protocolo: answer.protocol,
      dataHoraAutorizacao: answer.at,
      rejeicoes: [],
    });
  },
  proof: {
    // A protocol without an authorised XML means that the file is missing and has to be built
    // again with keepAuthorised.
    isLost: (context, mdfe) => Boolean(mdfe.protocolo) && !xmlOf(context, mdfe),
    keep: keepAuthorised,
  },
  /** A manifest in contingency stays issued without an answer, since the driver has its paper, and is sent again later. */
  withoutAnswer: (context, mdfe, isUnseen) =>
    !isUnseen || mdfe.formaEmissao === CONTINGENCY_EMISSION
      ? mdfe
      : keepManifest(context, { ...mdfe, situacao: mdfe.rejeicoes?.length ? "REJEITADO" : "DIGITADO" }),
  tellLate(context, mdfe, userId) {
    // Only a manifest in the state REJEITADO gives a refusal text. In the other states, or with an
    // empty list, the empty object leaves the code undefined and the refusal becomes "".
    const { cstat, mensagem } = (mdfe.situacao === "REJEITADO" && mdfe.rejeicoes?.at(-1)) || {};
    tellLate(context, userId, {
      label: labelOf(mdfe),
      page: `/mdfe?id=${mdfe.id}`,
      sentAt: mdfe.dataHoraEmissao,
      refusal: cstat ? `${cstat}: ${mensagem}` : "",
    });
  },
});

export const { followUp, settleAll: settleManifests } = dispatch;

const DOWN =
  "A SEFAZ está fora do ar, e o MDF-e não foi enviado. Tente de novo em alguns minutos. Se o veículo precisa sair agora, escolha a emissão em contingência e transmita.";

/** Issues a manifest, and returns its record. A rejection is thrown with its code and text. */
export async function issueManifest(context: Context, id: string): Promise<MdfeJson> {
  const mdfe = await dispatch.issue(context, id);
  if (mdfe.situacao === "REJEITADO") {
    // REJEITADO is set only together with at least one rejection, so the last entry exists here.
    const { cstat, mensagem } = mdfe.rejeicoes!.at(-1)!;
    throw rejected(cstat, mensagem);
  }
  // A manifest still open after the attempt has not been sent, for instance because withoutAnswer
  // put it back to DIGITADO. One in contingency keeps its state there and is returned without an
  // answer.
  if (openManifest(mdfe.situacao)) throw invalid(DOWN);
  return mdfe;
}

/** Issues sample data with a past date. */
export function issueSampleManifest(context: Context, id: string, at: string): MdfeJson {
  // Runs first so that the past time goes into key, XML and record; without it, start would use
  // the current time. The request is then judged directly instead of going through the authority's
  // connection.
  context.transaction(() => start(context, id, at));
  return dispatch.issueAtOnce(context, id, (request) => judgeManifest(context, request));
}

// --- After the issue

const CANCEL = "110111";
/**
 * Besides naming the event, the code opens the idempotency key of the step, so closing and
 * cancelling one manifest are two separate requests.
 */
const CLOSE = "110112";
/**
 * The city is its seven-digit code, not its name. keepEvent takes the state's code from the first
 * two digits: "3550308" gives "35".
 */
interface Place {
  city: string;
  state: string;
}

/** The city in which the trip ended; for a manifest without a record, the company's own city. */
const endOf = (
  context: Context,
  { descarregamentos = [], carregamentos = [] }: MdfeJson = {},
  { voltou: isBack, end }: Partial<Step> = {},
): Place => {
  if (end) return end;
  // A vehicle that came back ended its trip at the first place of loading; otherwise the trip
  // ended at the last place of unloading. City and state each fall back to the company's own if
  // the place lacks them.
  const place = isBack ? carregamentos[0] : descarregamentos.at(-1);
  const { cidadeCodigo, uf } = issuerOf(context);
  return { city: place?.municipioCodigo || cidadeCodigo, state: place?.uf || uf };
};

/**
 * Builds and stores the signed proof of a cancellation or closing from the authority's verdict.
 */
function keepEvent(context: Context, type: string, mdfe: MdfeJson, verdict: Verdict, step: Partial<Step> = {}): void {
  const signer = proofSigner(context);
  // Without a certificate for the proof no file is kept, but the caller still records the new
  // state.
  if (!signer) return;
  const { chave = "", protocolo } = mdfe;
  const { city, state } = endOf(context, mdfe, step);
  // The protocol inside the event is the one that authorised the manifest, not the one the event
  // itself received. The closing day comes from the verdict's time, not from the clock.
  const detail =
    type === CANCEL
      ? { evCancMDFe: { descEvento: "Cancelamento", nProt: protocolo, xJust: text(step.motivo, 255) } }
      : {
          evEncMDFe: {
            descEvento: "Encerramento",
            nProt: protocolo,
            dtEnc: dayOf(verdict.at),
            cUF: city.slice(0, 2) || state,
            cMun: city,
          },
        };
  const xml = eventXml(
    { ...MDFE, key: chave, type, sequence: 1, author: issuerOf(context).cnpj, detail },
    verdict,
    signer,
  );
  // The closing is filed under the key plus "-encerramento", so it has a name of its own. A
  // cancellation uses the plain key, which is how xmlOf finds it.
  keepXml(
    context.store,
    context.orgId,
    type === CANCEL ? "cancelled" : "corrected",
    type === CANCEL ? chave : `${chave}-encerramento`,
    xml,
  );
}

const SILENT = "A SEFAZ não respondeu. Tente novamente em alguns instantes: nada é registrado duas vezes.";
const HOUR = 3_600_000;

type Step = {
  type: typeof CANCEL | typeof CLOSE;
  /**
   * Needed for a cancellation only; closeManifest passes an empty text.
   */
  motivo: string;
  voltou?: boolean;
  /** The city in which the trip ended, where somebody has named it. */
  end?: Place;
};

function demandOnTheRoad(mdfe: MdfeJson, type: string): void {
  const verb = type === CANCEL ? "cancelado" : "encerrado";
  if (mdfe.situacao !== "AUTORIZADO")
    throw invalid(`O ${labelOf(mdfe)} está ${mdfe.situacao}. Só um manifesto AUTORIZADO pode ser ${verb}.`);
  const { cancelHours } = noteKinds.mdfe;
  // The limit runs from the authorisation, not from the issue. With a limit of 24 hours it would
  // be 24 × 3,600,000 = 86,400,000 milliseconds, and a manifest exactly that old can still be
  // cancelled.
  if (type === CANCEL && Date.now() - Date.parse(mdfe.dataHoraAutorizacao ?? "") > cancelHours * HOUR)
    throw invalid(
      `O ${labelOf(mdfe)} foi autorizado há mais de ${cancelHours} horas e não pode mais ser cancelado. Encerre-o.`,
    );
}

const steps = defineSteps<MdfeJson, Step, ManifestRequest, Verdict>({
  name: "gateway.Transport.mdfeStep",
  counterpart: manifestAuthority,
  find: (context, id) => manifests(context).get(id),
  // closeManifest builds its key in the same form for a manifest without a record, so both ways of
  // closing name the same request.
  idempotencyKeyOf: ({ chave }, { type }) => `${type} ${chave}`,
  start(context, mdfe, step) {
    const { type, motivo } = step;
    demandOnTheRoad(mdfe, type);
    // Check the certificate before the authority is called.
    signerOf(context);
    const key = mdfe.chave!;
    // A cancellation sends the reason. A closing sends the city and state, worked out by the same
    // endOf that keepEvent uses for the proof.
    return type === CANCEL
      ? { kind: "cancel", key, text: motivo }
      : { kind: "close", key, ...endOf(context, mdfe, step) };
  },
  settle(context, mdfe, step, verdict) {
    const { type, motivo } = step;
    keepEvent(context, type, mdfe, verdict, step);
    const { protocol, at } = verdict;
    const end: MdfeJson =
      type === CLOSE
        ? { situacao: "ENCERRADO", protocoloEncerramento: protocol, dataHoraEncerramento: at }
        : {
            situacao: "CANCELADO",
            protocoloCancelamento: protocol,
            dataHoraCancelamento: at,
            motivoCancelamento: motivo,
          };
    return keepManifest(context, { ...mdfe, ...end });
  },
  busy: (mdfe, { type }) =>
    `O ${type === CANCEL ? "cancelamento" : "encerramento"} do ${labelOf(mdfe)} ainda espera a resposta da SEFAZ. Tente novamente em alguns instantes.`,
  silent: SILENT,
  // Handles a refusal which shows that the manifest had already ended. The record takes the state
  // the authority reports, even if it isn't the one asked for, but is returned only if it matches
  // the step. Closing with code 218 thus stores CANCELADO and returns undefined.
  endedElsewhere(context, mdfe, { type }, { code }) {
    const situacao = { "218": "CANCELADO", "609": "ENCERRADO" }[code];
    if (!situacao) return undefined;
    const ended = keepManifest(context, { ...mdfe, situacao });
    return situacao === (type === CANCEL ? "CANCELADO" : "ENCERRADO") ? ended : undefined;
  },
});

export const { settleAll: settleManifestSteps } = steps;

export async function cancelManifest(context: Context, id: string, reason?: string): Promise<MdfeJson> {
  const mdfe = manifests(context).get(id);
  // Comes before the demand for a reason, so repeating a finished cancellation returns the record
  // instead of an error.
  if (mdfe.situacao === "CANCELADO") return mdfe;
  const motivo = demandReason(reason, "motivoCancelamento");
  return steps.take(context, id, { type: CANCEL, motivo });
}

/** The access key, refused if the manifest belongs to another company. */
export function ownKey(context: Context, chave = ""): string {
  const key = cleanKey(chave);
  // Characters 21 and 22 of the key are the document model, and characters 7 to 20 are the
  // issuer's CNPJ. A key of another kind of document is therefore refused before the company is
  // compared.
  if (key.length !== 44 || key.slice(20, 22) !== noteKinds.mdfe.model)
    throw invalid("Informe a chave de um MDF-e, com 44 dígitos.", "chave");
  if (key.slice(6, 20) !== onlyCpfCnpj(issuerOf(context).cnpj))
    throw invalid("Este MDF-e não é da empresa: a chave tem outro CNPJ.", "chave");
  return key;
}

/**
 * Either the id or the key names the manifest, and the key is ignored if there is an id. The
 * protocol is needed only for a manifest without a record.
 */
interface Closing {
  id?: string;
  chave?: string;
  protocolo?: string;
  voltou?: boolean;
  municipioCodigo?: string;
  uf?: string;
}

/**
 * Closes a manifest by id or key. One with a record goes through the steps; one known only by its
 * key is closed directly at the authority.
 */
export async function closeManifest(
  context: Context,
  { id, chave, protocolo = "", voltou, municipioCodigo: city = "", uf: state = "" }: Closing,
): Promise<MdfeJson> {
  if (city && !/^\d{7}$/.test(city)) throw invalid("Escolha a cidade em que a viagem terminou.", "municipioCodigo");
  const key = id ? "" : ownKey(context, chave);
  const mdfe = id ? manifests(context).get(id) : manifests(context).first({ match: { chave: key } });
  if (mdfe) {
    if (mdfe.situacao === "ENCERRADO") return mdfe;
    // Spreading an empty city adds nothing, so "end" is missing and endOf chooses the place from
    // the manifest.
    return steps.take(context, mdfe.id!, { type: CLOSE, motivo: "", voltou, ...(city && { end: { city, state } }) });
  }
  // There is no record to take the protocol from, and the closing event must name it, so the user
  // has to supply it.
  if (!/^\d{15}$/.test(protocolo.trim()))
    throw invalid("Informe o protocolo de autorização, com 15 dígitos.", "protocolo");
  try {
    const { answer, refused } = await manifestAuthority.askOnce(context, `${CLOSE} ${key}`, () => {
      signerOf(context);
      return { kind: "close", key, ...endOf(context) };
    });
    if (!answer) throw rejected(refused.code, refused.text);
    // This object is returned and used for the proof, but no manifest record is created from it.
    const closed: MdfeJson = {
      chave: key,
      protocolo: protocolo.trim(),
      situacao: "ENCERRADO",
      protocoloEncerramento: answer.protocol,
      dataHoraEncerramento: answer.at,
    };
    keepEvent(context, CLOSE, closed, answer);
    return closed;
  } catch (error) {
    if (error instanceof NoAnswer) throw invalid(SILENT);
    throw error;
  }
}

/** Asks the authority for a manifest's state. Returns the updated record, or key, protocol and state if there is none. */
export async function recoverProtocol(context: Context, chave = ""): Promise<MdfeJson> {
  const key = ownKey(context, chave);
  const mdfe = manifests(context).first({ match: { chave: key } });
  try {
    // For a manifest with a record the pending request is followed up first, which may bring the
    // missing protocol. The direct query below is only for keys without a record.
    const own = mdfe && (await followUp(context, mdfe.id!));
    if (own?.protocolo) return own;
    if (own) throw invalid(`O ${labelOf(own)} está ${own.situacao} e não tem protocolo.`, "chave");
    signerOf(context);
    const { answer, refused } = await manifestAuthority.ask(context, `consulta ${key}`, { kind: "query", key });
    if (!answer) throw rejected(refused.code, refused.text);
    // Other status codes leave the state undefined. The result of the query is only returned;
    // nothing is stored.
    const situacao = { "100": "AUTORIZADO", "132": "ENCERRADO", "101": "CANCELADO" }[answer.cstat];
    return { chave: key, protocolo: answer.protocol, situacao, dataHoraAutorizacao: answer.at };
  } catch (error) {
    if (error instanceof NoAnswer) throw invalid("A SEFAZ não respondeu. Tente novamente em alguns instantes.");
    throw error;
  }
}
