/**
 * Issues a note of services exactly once. Number and signed declaration are stored before it is sent; until the city hall answers, the note is
 * PROCESSANDO, and its state is queried instead of issuing it again.
 */
import type { NfseJson } from "#schema/nfse/nfse_pb.js";
import type { CidadeSuportadaJson } from "#schema/nfse/service_pb.js";
import { dayOf } from "../../../../src/core/money/days.ts";
import { serviceDebtNews } from "../../../../src/modules/nfe/shared/debtNews.ts";
import { situationLabel } from "../../../../src/modules/nfse/shared/situations.ts";
import { Context } from "../../../core/context.ts";
import { defineDispatch } from "../../../core/dispatch.ts";
import { inconsistent, invalid, Refusal } from "../../../core/errors.ts";
import { defineEvent, notifyKeeper } from "../../../core/notifications.ts";
import { publicAddress } from "../../../core/pages.ts";
import { issuerOf } from "../../nfe/shared/issuer.ts";
import { keepXml, readXmlFile } from "../../nfe/shared/xmlFiles.ts";
import { findSigner } from "../../settings/shared/installedCertificate.ts";
import { faultsOf } from "../checks.ts";
import { declarationId, signedXml } from "../document.ts";
import { publicPath } from "../links.ts";
import { owesIss } from "../../../../src/modules/nfse/shared/rules.ts";
import { cityHall, corrections, judge, refusals, type CityHallRequest, type CityHallVerdict } from "./cityHall.ts";
import {
  completed,
  completedCustomer,
  computed,
  keepNote,
  labelOf,
  mayChange,
  noteEvent,
  notes,
  rejection,
} from "./notes.ts";
import { nextRps } from "./numbers.ts";
import { tellOrders } from "./orders.ts";
import { atCustomers } from "./works.ts";

/** Called in the transaction that changes a note's state, for instance to update the note that it replaces. */
type Follower = (context: Context, note: NfseJson) => NfseJson | void;
const followers: Follower[] = [];
export const afterDecision = (follow: Follower): void => void followers.push(follow);

type Adviser = (context: Context, note: NfseJson) => string;
const advisers: Adviser[] = [];
/** Registers what people should know once the note is decided. It stands in its history, since the answer may come when nobody waits for it. */
export const adviseOnDecision = (advise: Adviser): void => void advisers.push(advise);

function withAdvice(context: Context, note: NfseJson, before: NfseJson): NfseJson {
  const { eventos = [] } = note;
  // One remark with what the decision has changed in the debts, which is told as a whole.
  const debts = eventos.length > (before.eventos?.length ?? 0) ? serviceDebtNews(note) : "";
  const advice = advisers.map((advise) => advise(context, note)).filter((text) => text && !debts.includes(text));
  if (!advice.length) return note;
  const event = noteEvent(
    context,
    "TIPO_EVENTO_NFSE_NAO_ESPECIFICADO",
    "",
    [debts, ...advice].filter(Boolean).join(" "),
  );
  return keepNote(context, { ...note, eventos: [...(debts ? eventos.slice(0, -1) : eventos), event] });
}

const obstacles: ((context: Context, note: NfseJson) => void)[] = [];
/** Registers a check that can refuse to send a note, such as one that was replaced. */
export const beforeSending = (check: (typeof obstacles)[number]): void => void obstacles.push(check);

/** Files are stored by the month of the declaration. */
export const fileKey = ({ id = "", dataHoraEmissao = "" }: NfseJson): string => {
  const day = dayOf(dataHoraEmissao || new Date());
  return `00${day.slice(2, 4)}${day.slice(5, 7)}-nfse-${id}`;
};
export const xmlOf = ({ store, orgId }: Context, note: NfseJson, kind: "sent" | "authorised" = "authorised"): string =>
  readXmlFile(store, orgId, kind, fileKey(note));

/** Services taxed at their own place, such as at a building or an event; all others are taxed at the company's. */
const atPlace = /^(0305|0702|0704|0705|0709|071[0126789]|1101|1102|1104|120\d|121[0124567]|1601|1705|1710|200[123])/;

function taxedAt(
  note: NfseJson,
  { uf, cidade, cidadeCodigo }: ReturnType<typeof issuerOf>,
): NfseJson["municipioIncidencia"] {
  const place = note.localPrestacao;
  if (!owesIss(note)) return undefined;
  return place?.cidadeCodigo && atPlace.test(note.servicos?.[0]?.codigoTributacaoNacional ?? "")
    ? { uf: place.uf, codigoMunicipio: place.cidadeCodigo, nomeMunicipio: place.cidade }
    : { uf, codigoMunicipio: cidadeCodigo, nomeMunicipio: cidade };
}

/** Prepares and stores the note for sending, or answers why it cannot be sent. */
function start(
  context: Context,
  id: string,
  at = new Date().toISOString(),
  city?: CidadeSuportadaJson,
): NfseJson | Refusal {
  const stored = notes(context).get(id);
  if (!mayChange(stored)) return stored;
  for (const check of obstacles) check(context, stored);
  const issuer = issuerOf(context);
  const signer = findSigner(context);
  // Update the note from the registers, where missing data may have been added since.
  const known = computed(context, {
    ...stored,
    servicos: stored.servicos?.map((item) => completed(context, item)),
    tomador: completedCustomer(context, stored),
    dataCompetencia: stored.dataCompetencia || at,
  });
  const note = atCustomers(known, issuer);
  const faults = faultsOf(context, note, issuer, Boolean(signer), city);
  if (faults.length) {
    const kept = keepNote(context, {
      ...note,
      situacao: stored.rps?.numeroRps ? stored.situacao : "SITUACAO_INCONSISTENTE",
      rejeicoes: faults.map((fault) => rejection("", fault)),
    });
    tellOrders(context, kept);
    return inconsistent(faults);
  }
  const serie = note.serie || "1";
  const numeroRps = note.rps?.numeroRps || String(nextRps(context, serie));
  // A new batch number makes a corrected note new work, so that the old rejection does not count as its answer.
  const numeroLote = String(Number(note.rps?.numeroLote ?? 0) + 1);
  const ready: NfseJson = {
    ...note,
    serie,
    situacao: "SITUACAO_PROCESSANDO",
    ambiente: "AMBIENTE_HOMOLOGACAO",
    dataHoraEmissao: at,
    municipioIncidencia: taxedAt(note, issuer),
    rps: {
      ...note.rps,
      serie,
      numeroRps,
      numeroLote,
      dataHoraEnvio: at,
      protocolo: `${declarationId({ serie, rps: { numeroRps } }, issuer).slice(3)}-${numeroLote}`,
    },
    urlPdf: note.urlPdf || publicAddress(publicPath(context, [id])),
  };
  keepXml(context.store, context.orgId, "sent", fileKey(ready), signedXml(ready, issuer, signer!));
  const kept = keepNote(context, ready, { version: true });
  tellOrders(context, kept);
  return kept;
}

const keepAuthorised = ({ store, orgId }: Context, note: NfseJson, { xml }: CityHallVerdict): void =>
  keepXml(store, orgId, "authorised", fileKey(note), xml);

const dispatch = defineDispatch<NfseJson, CityHallRequest, CityHallVerdict>({
  name: "gateway.NfseUnanswered",
  counterpart: () => cityHall,
  find: (context, id) => notes(context).get(id),
  isPending: ({ situacao }) => situacao === "SITUACAO_PROCESSANDO",
  start,
  idempotencyKeyOf: ({ rps }) => rps?.protocolo ?? "",
  requestOf: (context, note) => ({ kind: "note", xml: xmlOf(context, note, "sent") }),
  settle(context, note, { answer, refused }) {
    const rps = { ...note.rps, dataHoraProcessamento: answer?.at ?? new Date().toISOString() };
    let next: NfseJson = refused
      ? {
          ...note,
          rps,
          situacao: "SITUACAO_REJEITADA",
          rejeicoes: [
            rejection(refused.code, refused.text, "TIPO_OPERACAO_REJEICAO_EMISSAO", corrections[refused.code]),
          ],
        }
      : {
          ...note,
          rps,
          situacao: "SITUACAO_AUTORIZADA",
          numero: answer.numero,
          chaveAcesso: answer.chave,
          codigoVerificacao: answer.codigoVerificacao,
          urlProvedor: answer.url,
          rejeicoes: [],
        };
    if (answer) keepAuthorised(context, next, answer);
    for (const follow of followers) next = follow(context, next) ?? next;
    return withAdvice(context, tellOrders(context, keepNote(context, next, { version: true })), next);
  },
  proof: {
    isLost: (context, note) =>
      /^SITUACAO_(AUTORIZADA|CANCELADA)$/.test(note.situacao ?? "") &&
      Boolean(note.rps?.protocolo) &&
      !xmlOf(context, note),
    keep: keepAuthorised,
  },
  tellLate,
});

/** `followUp` queries the state of a note without an answer; others are returned unchanged. */
export const { followUp, takeDecision, settleAll: settleNotes } = dispatch;

/** Issues a note with a past date in one step, for sample data only. If data are missing, the note stays as it is. */
export function issueSample(context: Context, id: string, at: string): NfseJson {
  // Name the provider, because samples are created before the register of cities.
  const begun = context.transaction(() => start(context, id, at, { provedor: "nacional" }));
  if (begun instanceof Refusal) return notes(context).get(id);
  return dispatch.issueAtOnce(context, id, (request) => {
    const verdict = judge({ ...request, at } as CityHallRequest & { kind: "note" }, context);
    return "refused" in verdict
      ? { refused: { code: verdict.refused, text: refusals[verdict.refused] } }
      : { answer: verdict };
  });
}

/**
 * Sends a stored note to the city hall. Answers it as AUTORIZADA, or PROCESSANDO without an answer. A rejection throws its code and text; the
 * note can be corrected and sent again.
 */
export async function issueNote(context: Context, id: string): Promise<NfseJson> {
  const note = await dispatch.issue(context, id);
  if (note.situacao === "SITUACAO_REJEITADA") {
    const [{ codigo = "", mensagem = "", correcao = "" } = {}] = note.rejeicoes ?? [];
    throw new Refusal(
      400,
      "REJECTED",
      [codigo, mensagem].filter(Boolean).join(": "),
      [mensagem, correcao].filter(Boolean).map((reason) => ({ reason })),
    );
  }
  if (note.situacao !== "SITUACAO_AUTORIZADA" && note.situacao !== "SITUACAO_PROCESSANDO")
    throw invalid(`A ${labelOf(note)} está ${situationLabel(note.situacao)}.`);
  return note;
}

const answered = defineEvent({
  key: "fiscal.nfse.resposta",
  name: "Resposta tardia da prefeitura",
  description: "A prefeitura decidiu uma NFS-e que esperava por ela",
  group: "fiscal",
  permission: "fiscal.nfse.emite",
});

/** How long the page polls the state of a note; within this time no notice is needed. */
const FOLLOWED = 120_000;

/** Notifies whoever sent the note of a late answer; for automatic ones, a rejection goes to all who may issue notes. */
function tellLate(context: Context, note: NfseJson, userId: string): void {
  const isRefused = note.situacao === "SITUACAO_REJEITADA";
  if (!isRefused && (!userId || Date.now() - Date.parse(note.rps?.dataHoraEnvio ?? "") < FOLLOWED)) return;
  const label = `${labelOf(note)}${note.tomador?.nome ? ` de ${note.tomador.nome}` : ""}`;
  const [{ codigo = "", mensagem = "" } = {}] = note.rejeicoes ?? [];
  notifyKeeper(
    context,
    {
      event: answered,
      title: `${label} ${isRefused ? "recusada" : "autorizada"} pela prefeitura`,
      body: [codigo, mensagem].filter(Boolean).join(": ") || serviceDebtNews(note),
      actionUrl: `/nfse?id=${note.id}`,
    },
    userId,
  );
}
