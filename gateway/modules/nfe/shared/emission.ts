/**
 * Issues a note exactly once. Number, key and signed document are stored before it is sent; until the authority answers, the note is PENDENTE,
 * and its state is queried instead of issuing it again.
 */
import { createHash, randomInt } from "node:crypto";
import { InutilizacaoSchema } from "#schema/inutilizacao/inutilizacao_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { makeAccessKey } from "../../../../src/core/brazil/accessKey.ts";
import { dayOf } from "../../../../src/core/money/days.ts";
import { debtNews } from "../../../../src/modules/nfe/shared/debtNews.ts";
import { emissionForms, STOCK_EVENT } from "../../../../src/modules/nfe/shared/codes.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { noteKind, type OwnNote } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../../core/context.ts";
import type { Objection } from "../../../core/counterparts.ts";
import { defineDispatch, quietly } from "../../../core/dispatch.ts";
import { inconsistent, invalid, Refusal } from "../../../core/errors.ts";
import { defineEvent, notify, notifyKeeper } from "../../../core/notifications.ts";
import { publicAddress } from "../../../core/pages.ts";
import { everyMinute } from "../../../core/starting.ts";
import type { Store } from "../../../core/store.ts";
import { localTime } from "../../../core/xml.ts";
import type { Signer } from "../../settings/shared/certificate.ts";
import { findSigner, signerOf } from "../../settings/shared/installedCertificate.ts";
import {
  contingency,
  issuersCopy,
  judgeNote,
  sefaz,
  withProtocol,
  type AuthorityRequest,
  type Verdict,
} from "./authority.ts";
import { rejection } from "./anyDocument.ts";
import { faultsOf } from "../checks.ts";
import { bearingFaults } from "./bearing.ts";
import { cancelNote, isTooLate } from "./cancellation.ts";
import { noteElement } from "../document.ts";
import { issuerOf, type Issuer } from "./issuer.ts";
import { corrected } from "../items.ts";
import { publicPath } from "../links.ts";
import { deliveryFaults } from "./consigned.ts";
import { leftOutFaults } from "./leftOut.ts";
import { nextNumber, takenElsewhere } from "./numbers.ts";
import { computed, keepNote, labelOf, mayChange, noteEvent, notes, orNoted, settingsOf } from "./notes.ts";
import { ordersOf } from "./noteSales.ts";
import { cancelledSales, tellOrders } from "./orders.ts";
import { completedRecipient, followingMove } from "../recipients.ts";
import { returnFaults, withOrigins } from "./returns.ts";
import { signatureOf } from "./signature.ts";
import { moveStock, stockFaults } from "./stock.ts";
import { withSupplierCredit } from "./supplierCredits.ts";
import { billedWithSurcharges } from "./noteDebts.ts";
import { taxFaults } from "../taxes.ts";
import { xmlOf } from "./noteXml.ts";
import { keepXml, readXmlFile } from "./xmlFiles.ts";

/** Numbers of consumer notes that were reissued offline with another one; the authority may have accepted the first. */
const LEFT_BEHIND = "gateway.NfeLeftBehind";

const UNUSED = "gateway.NfeUnusedNumber";

/** Rejection of a note whose date is too long ago. */
const TOO_OLD = "228";

/** QR code of a consumer note, signed with the company's security code. */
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
  // The namespace is declared only at the root.
  return `<NFe xmlns="http://www.portalfiscal.inf.br/nfe">${element.replace(/ xmlns="[^"]+"/, "")}${extra}${signature}</NFe>`;
}

const secretCode = (number: number): string => {
  const code = randomInt(10_000_000, 99_999_999);
  return String(code === number ? code + 1 : code);
};

/** Key and time of a note printed offline, which it keeps after a correction, because the customer has them on paper. */
const printed = ({ chave = "", dataHoraEmissao }: NfeJson) =>
  chave[34] === "9" ? { code: chave.slice(35, 43), dataHoraEmissao } : undefined;

/** Whether a note was made for a day that was over by then; unless the authority takes no note of that day any more. */
const isOfPastDay = ({ dataHoraEmissao, createdAt, rejeicoes }: NfeJson): boolean =>
  Boolean(dataHoraEmissao && createdAt && dayOf(dataHoraEmissao) < dayOf(createdAt)) &&
  !rejeicoes?.some(({ cstat }) => cstat === TOO_OLD);

/** The time that a note keeps when it is sent: it was printed then, or made for the end of a day that was over. */
const timeOf = (note: NfeJson): string | undefined =>
  printed(note)?.dataHoraEmissao ?? (isOfPastDay(note) ? note.dataHoraEmissao : undefined);

/** Updates the instalments of a sale's note, of which some may have fallen due while it waited. */
const billedLater = ({ duplicatas = [], ...note }: NfeJson, issued: string) =>
  ordersOf(note).length
    ? duplicatas
        .filter(({ vencimento }) => vencimento && dayOf(vencimento) > dayOf(issued))
        .map((row, index) => ({ ...row, numero: String(index + 1) }))
    : duplicatas;

/** Sets number, key and document; an existing number stays. */
function prepare(
  context: Context,
  note: NfeJson,
  issuer: Issuer,
  signer: Signer,
  at = new Date().toISOString(),
): NfeJson {
  const dataHoraEmissao = timeOf(note) ?? at;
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

/** Refuses a rejected note whose number is being voided. */
function demandNotVoided(context: Context, { tipo, serie = 0, numero = 0 }: NfeJson): void {
  if (!numero) return;
  const asked = context.records(InutilizacaoSchema).list({ match: { modelo: tipo, serie, situacao: "PENDENTE" } });
  if (asked.some(({ numeroInicial = 0, numeroFinal = 0 }) => numeroInicial <= numero && numero <= numeroFinal))
    throw invalid(`O número ${numero} está sendo inutilizado. Espere a resposta da SEFAZ.`);
}

/** The note as it stands, for where its recipient lives now; one that was printed offline stays as the customer has it. */
function presentNote(context: Context, id: string): NfeJson {
  const stored = notes(context).get(id);
  return mayChange(stored) && !printed(stored) ? followingMove(context, stored) : stored;
}

/** Recalculates a note by the current registers, to show recipient and total with which it would be sent. */
export const refreshed = (context: Context, id: string): NfeJson =>
  context.transaction(() => {
    const stored = notes(context).get(id);
    if (!mayChange(stored)) return stored;
    const present = presentNote(context, id);
    const produtos = present.produtos?.map((item) => corrected(context, item));
    const now = computed(context, { ...present, produtos, dataHoraEmissao: timeOf(stored) });
    return toCents(now.total) === toCents(stored.total) && present === stored
      ? stored
      : keepNote(context, { ...now, dataHoraEmissao: stored.dataHoraEmissao });
  });

/** Prepares and stores the note for sending, or answers why it cannot be sent. */
function start(context: Context, id: string): NfeJson | Refusal {
  const stored = presentNote(context, id);
  if (!mayChange(stored)) return stored;
  demandNotVoided(context, stored);
  const issuer = issuerOf(context);
  const signer = findSigner(context);
  // Update the items: missing data may have been corrected in the registers since.
  const produtos = withOrigins(context, stored).map((item) => corrected(context, item));
  // Use the current date, and its tax rules, unless the note has its own.
  const dataHoraEmissao = timeOf(stored);
  const tried = (pessoa = stored.pessoa) => {
    const note = computed(context, { ...stored, dataHoraEmissao, pessoa, produtos });
    return {
      note,
      faults: [
        ...cancelledSales(context, note),
        ...bearingFaults(context, note),
        ...deliveryFaults(context, note),
        ...leftOutFaults(context, note),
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
    // Link the note to its sale, which cannot be cancelled without it from now on.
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

/** The document as sent. A lost file is recreated, and accepted if the authority has the same. */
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
    ...withSupplierCredit(context, withStockMoved(context, note)),
    situacao: "AUTORIZADA",
    protocolo: verdict.protocol,
    dataHoraAutorizacao: verdict.at,
    rejeicoes: [],
  };
}

/** Rejections after which the number cannot be used again. */
const lostNumbers: Record<string, string> = {
  "206": "já está inutilizado na SEFAZ",
  "539": "já é de outra nota na SEFAZ",
};

/** Stores a rejection. The note keeps its number for the next try, unless that is lost. */
function rejected(context: Context, note: NfeJson, { code, text }: Objection): NfeJson {
  const rejeicoes = [rejection(code, `Rejeicao ${code}: ${text}`)];
  const fate = lostNumbers[code];
  if (!fate) return { ...note, situacao: "REJEITADA", rejeicoes };
  const { tipo = "", serie = 0, numero = 0 } = note;
  takenElsewhere(context, tipo, serie, numero);
  const isUsual = serie === Number(issuerOf(context).config.dfe?.[settingsOf[tipo as OwnNote]]?.seriePadrao || 1);
  const wayOut = isUsual
    ? "informe nas configurações fiscais o próximo número dela"
    : "escolha para o caixa uma série que ninguém usou";
  rejeicoes.push(
    rejection(
      "",
      `O número ${numero} da série ${serie} ${fate}. Autorize de novo: a nota recebe o próximo número livre. Se outro programa já emitiu muitas notas nesta série, ${wayOut}.`,
    ),
  );
  return { ...note, situacao: "REJEITADA", numero: 0, chave: "", rejeicoes };
}

const reason = "Serviço da SEFAZ sem resposta";

/** Switches the note to another form of emission. */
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
  // Keep the original date, even if midnight has passed since: it also determines the taxes.
  const kept = prepare(context, changed, issuerOf(context), signerOf(context), note.dataHoraEmissao);
  tellOrders(context, kept);
  return kept;
}

export const answered = defineEvent({
  key: "fiscal.nfe.resposta",
  name: "Resposta tardia da SEFAZ",
  description: "A SEFAZ recusou uma nota que esperava por ela, ou autorizou uma que muda o que o cliente deve",
  group: "fiscal",
  permission: ["fiscal.nfe.consulta", "fiscal.nfce.consulta", "fiscal.cce.consulta"],
});

/**
 * Notifies the sender of a refusal that he did not see: the customer may have left with the printed note, and the sale is without a valid one.
 * An authorised note is news only where it changes what its customer owes.
 */
function tellLate(context: Context, note: NfeJson, userId: string): void {
  const { id, tipo, situacao = "", rejeicoes = [] } = note;
  const isRefused = situacao === "REJEITADA" || situacao === "DENEGADA";
  const { nome, path, permission } = noteKind(tipo);
  const way = situacao === "REJEITADA" ? ". Corrija o que falta e autorize de novo." : "";
  const body = isRefused ? `${rejeicoes[0]?.mensagem ?? ""}${way}` : debtNews(note);
  if (!body) return;
  const notice = {
    event: answered,
    title: `${labelOf(note)} ${isRefused ? "recusada pela SEFAZ" : "autorizada"}`,
    body,
    actionUrl: `/${path}?id=${id}`,
    permission: `${permission}.consulta`,
  };
  // After hours offline, the notes of a whole day may be refused for the same reason.
  const refused = () => notes(context).count({ match: { tipo, situacao: ["REJEITADA", "DENEGADA"] } });
  const tellOf = () => ({ title: `${refused()} ${nome} recusadas pela SEFAZ`, body });
  const together = isRefused ? { count: 1, tellOf, actionUrl: `/${path}` } : undefined;
  notifyKeeper(context, { ...notice, together }, userId);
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
    return tellOrders(context, keepNote(context, next, { version: true }));
  },
  proof: {
    isLost: (context, note) => /^(AUTORIZADA|CANCELADA)$/.test(note.situacao ?? "") && !xmlOf(context, note),
    keep: keepAuthorised,
  },
  withoutAnswer(context, note, isUnseen) {
    // A note printed offline keeps its printed number.
    if (note.formaEmissao === "9") return note;
    // Consumer notes switch to offline mode: print now, because the customer is waiting, and send later.
    if (noteKind(note.tipo).isConsumerNote) return switchTo(context, note, "9", { keepsNumber: isUnseen });
    return isUnseen ? switchTo(context, note, "6", { keepsNumber: true }) : note;
  },
  /** Whether the customer has the note on paper already. */
  isOffline: ({ formaEmissao }) => formaEmissao === "9",
  tellLate,
});

/** Queries the state of a note without an answer; others are returned unchanged. */
export const { followUp } = dispatch;

/** Issues a note with a past date in one step, for sample data only. */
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
 * Sends a stored note to the authority. Answers it as AUTORIZADA, DENEGADA, or PENDENTE if there was no answer. A rejection throws "Rejeicao"
 * with its code and text; the note can be corrected and sent again.
 */
export async function issueNote(context: Context, id: string): Promise<NfeJson> {
  const note = await dispatch.issue(context, id);
  if (note.situacao === "REJEITADA") throw rejectedError(note);
  if (note.situacao === "CANCELADA" || note.situacao === "INUTILIZADA")
    throw invalid(`A ${labelOf(note)} está ${note.situacao}.`);
  return note;
}

/** Adds help to a rejection, with the item's name instead of its number. */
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

export const partsOf = (chave: string) => ({
  model: chave.slice(20, 22),
  serie: Number(chave.slice(22, 25)),
  number: Number(chave.slice(25, 34)),
});

/** The consumer note that was issued with another number, since this one stayed without an answer. */
function substituteOf(context: Context, chave: string): NfeJson | undefined {
  const { serie, number } = partsOf(chave);
  const match = { tipo: "nfce", contingenciaNfeSerieVinculada: serie, contingenciaNfeNumeroVinculada: number } as const;
  return notes(context).first({ match });
}

/** Gives the first note a record of its own: the authority holds it, so lists and accountant need it. The sale belongs to the other one. */
function keepFirst(context: Context, chave: string, substitute: NfeJson, verdict: Verdict): NfeJson {
  const known = notes(context).first({ match: { chave } });
  if (known) return known;
  const { id: _1, contingenciaDataHora: _2, contingenciaMotivo: _3, urlDanfe: _4, ...same } = substitute;
  const { serie, number } = partsOf(chave);
  const made = notes(context).create({
    ...same,
    ...{ chave, serie, numero: number, contingenciaNfeNumeroVinculada: 0, contingenciaNfeSerieVinculada: 0 },
    ...{ formaEmissao: "1", formaEmissaoDescricao: emissionForms["1"], origens: [], eventos: [], rejeicoes: [] },
    situacao: "PENDENTE",
  });
  keepAuthorised(context, made, verdict);
  return keepNote(
    context,
    {
      ...made,
      situacao: "AUTORIZADA",
      protocolo: verdict.protocol,
      dataHoraAutorizacao: verdict.at,
      urlDanfe: publicAddress(publicPath(context, [made.id!])),
    },
    { version: true },
  );
}

const doubled = defineEvent({
  key: "fiscal.nota_em_dobro",
  name: "Venda com duas notas",
  description: "A SEFAZ tem duas notas válidas da mesma venda, e recusou o cancelamento de uma delas",
  group: "fiscal",
  permission: "fiscal.nfce.consulta",
});

/** Cancels the first note of a sale that has got another one; answers what became of it, or nothing as long as that is open. */
async function cancelFirst(context: Context, first: NfeJson, substitute: NfeJson): Promise<string | undefined> {
  const isLate = isTooLate(first);
  // Later only a note that the authority has can take its place.
  if (isLate && substitute.situacao === "PENDENTE") return undefined;
  try {
    await cancelNote(context, first.id!, "Emitida em contingencia com outro numero", isLate ? substitute.chave : "");
    return `A ${labelOf(first)}, que tinha ficado sem resposta, foi cancelada na SEFAZ.`;
  } catch (failure) {
    if (!(failure instanceof Refusal) || failure.code !== "REJECTED") throw failure;
    const text = `A ${labelOf(first)} foi autorizada, e a SEFAZ recusou o cancelamento (${failure.message}). A mesma venda tem duas notas: fale com o contador.`;
    keepNote(context, { ...notes(context).get(first.id!), rejeicoes: [rejection("", text)] });
    notify(context, {
      event: doubled,
      title: `A mesma venda tem a ${labelOf(first)} e a ${labelOf(substitute)}`,
      body: text,
      actionUrl: `/nfce?id=${first.id}`,
      tag: first.id,
    });
    return text;
  }
}

/** Cancels or voids the first number of a consumer note that was reissued with another one. */
async function clearLeftBehind(context: Context, chave: string): Promise<void> {
  const { answer } = (await sefaz.find(context, chave)) ?? {};
  const substitute = substituteOf(context, chave);
  const outcome =
    answer?.cstat === "100" && substitute
      ? await cancelFirst(
          context,
          context.transaction(() => keepFirst(context, chave, substitute, answer)),
          substitute,
        )
      : `A NFC-e ${partsOf(chave).number} ficou sem resposta e não foi autorizada. O número dela está sem uso e precisa ser inutilizado.`;
  if (!outcome) return;
  context.transaction(() => {
    context.store.remove(LEFT_BEHIND, "", chave);
    if (!answer) context.store.put(UNUSED, context.orgId, { id: chave, data: {} });
    const note = substituteOf(context, chave);
    if (note)
      keepNote(context, { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, "CONTINGENCIA", outcome)] });
  });
}

/** Settles all replaced numbers; those without an answer are tried again later. */
export async function clearNumbers(store: Store): Promise<void> {
  for (const { id, data } of store.list(LEFT_BEHIND, ""))
    await quietly(() => clearLeftBehind(new Context(store, { orgId: String(data.orgId) }), id));
}

/** Keys of unused numbers that must still be voided. */
export const unusedNumbers = ({ store, orgId }: Context): string[] => store.list(UNUSED, orgId).map(({ id }) => id);
export const forgetUnused = ({ store, orgId }: Context, chave: string): void => store.remove(UNUSED, orgId, chave);

everyMinute(clearNumbers);
