/**
 * Issuing a note exactly once. Number, key and signed document are stored before anything is sent; from then on the note
 * is PENDENTE until the authority has answered, and is asked for instead of being issued anew.
 */
import { createHash, randomInt } from "node:crypto";
import { InutilizacaoSchema } from "#schema/inutilizacao/inutilizacao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { makeAccessKey } from "../../../../src/core/brazil/accessKey.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { emissionForms, STOCK_EVENT } from "../../../../src/modules/nfe/shared/codes.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { noteKind, type OwnNote } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../../core/context.ts";
import type { Objection } from "../../../core/counterparts.ts";
import { defineDispatch, quietly } from "../../../core/dispatch.ts";
import { inconsistent, invalid, Refusal } from "../../../core/errors.ts";
import { publicAddress } from "../../../core/pages.ts";
import { everyMinute } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { localTime } from "../../../core/xml.ts";
import type { Signer } from "../../settings/shared/certificate.ts";
import { findSigner, signerOf } from "../../settings/shared/installedCertificate.ts";
import {
  contingency,
  EVENT,
  issuersCopy,
  judgeNote,
  sefaz,
  withProtocol,
  type AuthorityRequest,
  type Verdict,
} from "./authority.ts";
import { faultsOf } from "../checks.ts";
import { bearingFaults } from "./bearing.ts";
import { noteElement } from "../document.ts";
import { issuerOf, type Issuer } from "./issuer.ts";
import { corrected } from "../items.ts";
import { publicPath } from "../links.ts";
import { nextNumber, takenElsewhere } from "./numbers.ts";
import { computed, keepNote, labelOf, mayChange, noteEvent, notes, orNoted, rejection } from "./notes.ts";
import { cancelledSales, tellOrders } from "./orders.ts";
import { completedRecipient } from "../recipients.ts";
import { returnFaults, withOrigins } from "./returns.ts";
import { signatureOf } from "./signature.ts";
import { moveStock, stockFaults } from "./stock.ts";
import { withSupplierCredit } from "./supplierCredits.ts";
import { billedWithSurcharges, withSurcharges } from "./surcharges.ts";
import { taxFaults } from "../taxes.ts";
import { xmlOf } from "./noteXml.ts";
import { keepXml, readXmlFile } from "./xmlFiles.ts";

/** Numbers of consumer notes that went on offline under another one; the authority may have taken them all the same. */
const LEFT_BEHIND = "gateway.NfeLeftBehind";

const UNUSED = "gateway.NfeUnusedNumber";

/** The QR code on consumer notes, made with the company's security code. */
function supplement(note: NfeJson, { csc, cscId }: Issuer, digest: string): string {
  const id = String(Number(cscId) || 1);
  const day = localTime(note.dataHoraEmissao!).slice(8, 10);
  const offline =
    note.formaEmissao === "9" ? [day, Number(note.total ?? 0).toFixed(2), Buffer.from(digest).toString("hex")] : [];
  const parts = [note.chave, "2", "2", ...offline, id].join("|");
  const hash = createHash("sha1")
    .update(parts + csc)
    .digest("hex")
    .toUpperCase();
  const page = publicAddress("/consulta-nfce");
  return `<infNFeSupl><qrCode><![CDATA[${page}?p=${parts}|${hash}]]></qrCode><urlChave>${page}</urlChave></infNFeSupl>`;
}

export function signedXml(note: NfeJson, issuer: Issuer, signer: Signer): string {
  const element = noteElement(note, issuer);
  const signature = signatureOf(element, `NFe${note.chave}`, signer);
  const extra = noteKind(note.tipo).isConsumerNote
    ? supplement(note, issuer, /<DigestValue>([^<]+)/.exec(signature)![1])
    : "";
  // The namespace stands once, at the root.
  return `<NFe xmlns="http://www.portalfiscal.inf.br/nfe">${element.replace(/ xmlns="[^"]+"/, "")}${extra}${signature}</NFe>`;
}

const secretCode = (number: number): string => {
  const code = randomInt(10_000_000, 99_999_999);
  return String(code === number ? code + 1 : code);
};

/** Offline notes are in the customer's hands: mended after a rejection, one keeps the key and the time that he has on paper. */
const printed = ({ chave = "", dataHoraEmissao }: NfeJson) =>
  chave[34] === "9" ? { code: chave.slice(35, 43), dataHoraEmissao } : undefined;

/** A sale's note names the instalments that are still to come; some may have fallen due while it waited. */
const billedLater = ({ origens = [], duplicatas = [] }: NfeJson, issued: string) =>
  origens.length
    ? duplicatas
        .filter(({ vencimento }) => vencimento && dayOf(vencimento) > dayOf(issued))
        .map((row, index) => ({ ...row, numero: String(index + 1) }))
    : duplicatas;

/** Gives the note its number, key and document. A number that it has stays its own. */
function prepare(
  context: Context,
  note: NfeJson,
  issuer: Issuer,
  signer: Signer,
  at = new Date().toISOString(),
): NfeJson {
  const dataHoraEmissao = printed(note)?.dataHoraEmissao ?? at;
  const numero =
    Number(note.numero) || nextNumber(context, note.tipo as OwnNote, Number(note.serie ?? 0), issuer.config.dfe);
  const dated = computed(context, { ...note, numero, dataHoraEmissao, duplicatas: billedLater(note, dataHoraEmissao) });
  const chave = makeAccessKey({
    ufCode: issuer.cidadeCodigo.slice(0, 2),
    issuedAt: localTime(dataHoraEmissao).slice(0, 10),
    issuer: issuer.cnpj,
    model: noteKind(note.tipo).model,
    series: Number(note.serie ?? 0),
    number: numero,
    emissionType: Number(note.formaEmissao || 1),
    code: printed(note)?.code ?? secretCode(numero),
  });
  const ready: NfeJson = {
    ...dated,
    duplicatas: billedWithSurcharges(dated),
    chave,
    situacao: "PENDENTE",
    formaEmissaoDescricao: emissionForms[note.formaEmissao || "1"],
  };
  keepXml(context.store, context.orgId, "sent", chave, signedXml(ready, issuer, signer));
  const urlDanfe = note.urlDanfe || publicAddress(publicPath(context, [ready.id!]));
  return keepNote(context, { ...ready, urlDanfe }, { version: true });
}

/** A rejected note keeps its number, which somebody may be voiding at this moment. */
function demandNotVoided(context: Context, { tipo, serie = 0, numero = 0 }: NfeJson): void {
  if (!numero) return;
  const asked = context.records(InutilizacaoSchema).list({ match: { modelo: tipo, serie, situacao: "PENDENTE" } });
  if (asked.some(({ numeroInicial = 0, numeroFinal = 0 }) => numeroInicial <= numero && numero <= numeroFinal))
    throw invalid(`O número ${numero} está sendo inutilizado. Espere a resposta da SEFAZ.`);
}

/** Taxes follow the registers, which may have changed since the note was typed: it gets the total that it would go out with. */
export const refreshed = (context: Context, id: string): NfeJson =>
  context.transaction(() => {
    const stored = notes(context).get(id);
    if (!mayChange(stored)) return stored;
    const produtos = stored.produtos?.map((item) => corrected(context, item));
    const now = computed(context, { ...stored, produtos, dataHoraEmissao: printed(stored)?.dataHoraEmissao });
    return toCents(now.total) === toCents(stored.total)
      ? stored
      : keepNote(context, { ...now, dataHoraEmissao: stored.dataHoraEmissao });
  });

/** Stores what is about to be sent, or says why nothing is. */
function start(context: Context, id: string): NfeJson | Refusal {
  const stored = notes(context).get(id);
  if (!mayChange(stored)) return stored;
  demandNotVoided(context, stored);
  const issuer = issuerOf(context);
  const signer = findSigner(context);
  // What was wrong or missing at the first try may have been put right in the registers or in the settings.
  const produtos = withOrigins(context, stored).map((item) => corrected(context, item));
  // One that was rejected last year goes out by the rules of today.
  const { dataHoraEmissao } = printed(stored) ?? {};
  const tried = (pessoa = stored.pessoa) => {
    const note = computed(context, { ...stored, dataHoraEmissao, pessoa, produtos });
    return {
      note,
      faults: [
        ...cancelledSales(context, note),
        ...bearingFaults(context, note),
        ...faultsOf(note, issuer, Boolean(signer)),
        ...returnFaults(context, note),
        ...stockFaults(context, note),
        ...taxFaults(context, note, issuer),
      ],
    };
  };
  let { note, faults } = tried(stored.rejeicoes?.length ? completedRecipient(context, stored) : undefined);
  if (faults.length) ({ note, faults } = tried(completedRecipient(context, stored)));
  if (!faults.length) {
    const ready = prepare(context, note, issuer, signer!);
    // From now on its sale can't be cancelled without it.
    tellOrders(context, ready);
    return ready;
  }
  const rejeicoes = faults.map((fault) => rejection("", fault));
  const kept = keepNote(context, {
    ...note,
    dataHoraEmissao: stored.dataHoraEmissao,
    situacao: note.numero ? note.situacao : "INCONSISTENTE",
    rejeicoes,
  });
  tellOrders(context, kept);
  return inconsistent(faults);
}

const withStockMoved = (context: Context, note: NfeJson): NfeJson =>
  orNoted(context, note, () => moveStock(context, note), STOCK_EVENT, "O estoque não foi movimentado: ");

/** The document as it was sent. One that the disk has lost is made anew, and counts where the authority knows no other. */
function sentXml(context: Context, note: NfeJson, { digest }: Verdict): string {
  const known = readXmlFile(context.store, context.orgId, "sent", note.chave!);
  const signer = known ? undefined : signerOf(context);
  if (!signer) return known;
  const made = signedXml(note, issuerOf(context), signer);
  return digest && made.includes(`<DigestValue>${digest}<`) ? made : "";
}

function keepAuthorised(context: Context, note: NfeJson, verdict: Verdict): void {
  const { store, orgId } = context;
  const chave = note.chave!;
  const sent = sentXml(context, note, verdict);
  const xml = sent ? withProtocol(sent, chave, verdict) : issuersCopy(context, chave);
  if (!xml) throw invalid("A SEFAZ confirma a nota, mas o XML dela se perdeu. Peça-o a quem o recebeu e importe-o.");
  keepXml(store, orgId, "authorised", chave, xml);
}

function authorised(context: Context, note: NfeJson, verdict: Verdict): NfeJson {
  keepAuthorised(context, note, verdict);
  return {
    ...withSupplierCredit(context, withSurcharges(context, withStockMoved(context, note))),
    situacao: "AUTORIZADA",
    protocolo: verdict.protocol,
    dataHoraAutorizacao: verdict.at,
    rejeicoes: [],
  };
}

/** Refusals that no correction helps against: the number is gone. */
const lostNumbers: Record<string, string> = {
  "206": "já está inutilizado na SEFAZ",
  "539": "já é de outra nota na SEFAZ",
};

/** A rejected note keeps its number for the next try, unless that is gone: then it gets the next free one. */
function rejected(context: Context, note: NfeJson, { code, text }: Objection): NfeJson {
  const rejeicoes = [rejection(code, `Rejeicao ${code}: ${text}`)];
  const fate = lostNumbers[code];
  if (!fate) return { ...note, situacao: "REJEITADA", rejeicoes };
  const { tipo = "", serie = 0, numero = 0 } = note;
  takenElsewhere(context, tipo, serie, numero);
  rejeicoes.push(
    rejection(
      "",
      `O número ${numero} da série ${serie} ${fate}. Autorize de novo: a nota recebe o próximo número livre.`,
    ),
  );
  return { ...note, situacao: "REJEITADA", numero: 0, chave: "", rejeicoes };
}

const reason = "Serviço da SEFAZ sem resposta";

/** The same sale under another form of emission. */
function switchTo(
  context: Context,
  note: NfeJson,
  formaEmissao: "6" | "9",
  { keepsNumber }: { keepsNumber: boolean },
): NfeJson {
  const { numero, serie, chave } = note;
  if (!keepsNumber) context.store.put(LEFT_BEHIND, "", { id: chave!, data: { orgId: context.orgId } });
  const changed: NfeJson = {
    ...note,
    formaEmissao,
    contingenciaDataHora: new Date().toISOString(),
    contingenciaMotivo: reason,
    ...(!keepsNumber && { numero: 0, contingenciaNfeNumeroVinculada: numero, contingenciaNfeSerieVinculada: serie }),
  };
  // Waiting for the answer may have gone over midnight: the sale was then, by the taxes of that day.
  const kept = prepare(context, changed, issuerOf(context), signerOf(context), note.dataHoraEmissao);
  tellOrders(context, kept);
  return kept;
}

const dispatch = defineDispatch<NfeJson, AuthorityRequest, Verdict>({
  name: "gateway.NfeUnanswered",
  counterpart: ({ formaEmissao }) => (formaEmissao === "6" ? contingency : sefaz),
  find: (context, id) => notes(context).get(id),
  isPending: ({ situacao }) => situacao === "PENDENTE",
  start,
  idempotencyKeyOf: ({ chave = "" }) => chave,
  requestOf: ({ store, orgId }, { chave = "" }) => ({ kind: "note", xml: readXmlFile(store, orgId, "sent", chave) }),
  settle(context, note, { answer, refused }) {
    const next: NfeJson = refused
      ? rejected(context, note, refused)
      : answer.cstat === "100"
        ? authorised(context, note, answer)
        : {
            ...note,
            situacao: "DENEGADA",
            protocolo: answer.protocol,
            rejeicoes: [rejection(answer.cstat, answer.text)],
          };
    const kept = keepNote(context, next, { version: true });
    tellOrders(context, kept);
    return kept;
  },
  proof: {
    isLost: (context, note) => /^(AUTORIZADA|CANCELADA)$/.test(note.situacao ?? "") && !xmlOf(context, note),
    keep: keepAuthorised,
  },
  withoutAnswer(context, note, isUnseen) {
    // Printed before, and mended since: the number on paper stays.
    if (note.formaEmissao === "9") return note;
    // The customer stands at the counter: his note is printed now and sent later.
    if (noteKind(note.tipo).isConsumerNote) return switchTo(context, note, "9", { keepsNumber: isUnseen });
    return isUnseen ? switchTo(context, note, "6", { keepsNumber: true }) : note;
  },
  /** The note is in the customer's hands. */
  isOffline: ({ formaEmissao }) => formaEmissao === "9",
});

/** Asks how a note without an answer stands; others come back as they are. */
export const { followUp } = dispatch;

/** The whole way in one step, as of a day in the past: for sample data alone. */
export const issueSample = (context: Context, note: NfeJson, at: string): NfeJson =>
  context.transaction(() => {
    const { id } = prepare(context, note, issuerOf(context), signerOf(context), at);
    return dispatch.issueAtOnce(context, id!, (request) => {
      const verdict = judgeNote(request.kind === "note" ? request.xml : "", context, at);
      return "refused" in verdict
        ? { refused: { code: verdict.refused, text: verdict.detail ?? "" } }
        : { answer: verdict };
    });
  });

/**
 * Sends a stored note to the authority. The answer is the note as it then stands: AUTORIZADA, PENDENTE when no answer
 * came, DENEGADA. A rejection is refused with "Rejeicao", its code and text; the note can be mended and sent again.
 */
export async function issueNote(context: Context, id: string): Promise<NfeJson> {
  const note = await dispatch.issue(context, id);
  if (note.situacao === "REJEITADA") throw rejectedError(note);
  if (note.situacao === "CANCELADA" || note.situacao === "INUTILIZADA")
    throw invalid(`A ${labelOf(note)} está ${note.situacao}.`);
  return note;
}

/** The authority counts items; people know them by their names, and often don't see the note at all. */
function wayOut({ produtos = [] }: NfeJson, message: string): string {
  const position = Number(/\[nItem:(\d+)\]/.exec(message)?.[1]);
  const item = produtos[position - 1];
  return item
    ? `O item ${position} é "${item.produtoNomeNfe}". Corrija o cadastro do produto, ou o item na nota, e emita de novo.`
    : "";
}

function rejectedError(note: NfeJson): Refusal {
  const messages = (note.rejeicoes ?? []).map(({ mensagem = "" }) => mensagem);
  const [first = "Rejeicao"] = messages;
  return new Refusal(
    400,
    "REJECTED",
    first,
    [...messages, wayOut(note, first)].filter(Boolean).map((reason) => ({ reason })),
  );
}

/** What became of a number that a consumer note has left behind stands in the note that took its place. */
function tellReplacement(context: Context, chave: string, descricao: string): void {
  const { serie, number } = partsOf(chave);
  const match = { tipo: "nfce", contingenciaNfeSerieVinculada: serie, contingenciaNfeNumeroVinculada: number } as const;
  const note = notes(context).first({ match });
  if (note)
    keepNote(context, { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, "CONTINGENCIA", descricao)] });
}

export const partsOf = (chave: string) => ({
  model: chave.slice(20, 22),
  serie: Number(chave.slice(22, 25)),
  number: Number(chave.slice(25, 34)),
});

/** A consumer note that went on under another number must not stand beside it. */
async function clearLeftBehind(context: Context, chave: string): Promise<void> {
  const decision = await sefaz.find(context, chave);
  const label = `A NFC-e ${partsOf(chave).number}`;
  let outcome = `${label} ficou sem resposta e não foi autorizada. O número dela está sem uso e precisa ser inutilizado.`;
  if (decision?.answer?.cstat === "100") {
    const request = {
      kind: "event",
      type: EVENT.cancel,
      key: chave,
      reason: "Emitida em contingencia com outro numero",
      author: issuerOf(context).cnpj,
    } as const;
    const { refused } = await sefaz.askOnce(context, `${EVENT.cancel} ${chave}`, () => request);
    const isCancelled = !refused || refused.code === "218";
    outcome = isCancelled
      ? `${label}, que tinha ficado sem resposta, foi cancelada na SEFAZ.`
      : `${label} foi autorizada e a SEFAZ recusou o cancelamento (${refused.code}: ${refused.text}). A mesma venda tem duas notas: fale com o contador.`;
  }
  context.transaction(() => {
    context.store.remove(LEFT_BEHIND, "", chave);
    if (!decision?.answer) context.store.put(UNUSED, context.orgId, { id: chave, data: {} });
    tellReplacement(context, chave, outcome);
  });
}

/** Asks about all numbers that were left behind; those that still get no answer wait for the next time. */
export async function clearNumbers(store: Store): Promise<void> {
  for (const { id, data } of store.list(LEFT_BEHIND, ""))
    await quietly(() => clearLeftBehind(new Context(store, { orgId: String(data.orgId) }), id));
}

/** Access keys whose numbers no note carries and that are still to be voided. */
export const unusedNumbers = ({ store, orgId }: Context): string[] => store.list(UNUSED, orgId).map(({ id }) => id);
export const forgetUnused = ({ store, orgId }: Context, chave: string): void => store.remove(UNUSED, orgId, chave);

everyMinute(clearNumbers);
