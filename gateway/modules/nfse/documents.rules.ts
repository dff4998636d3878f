/** Delivers notes of services to people: printed, as XML, by e-mail and WhatsApp, by public links, and a month as one file. */
import { setImmediate as breath } from "node:timers/promises";
import { strToU8 } from "fflate";
import type { NfseJson, TipoEventoNfseJson } from "#schema/nfse/nfse_pb.js";
import {
  NfseService,
  type DownloadXmlCompetenciaRequestJson,
  type EnviaXmlNfseRequestJson,
  type ListNfseRequestJson,
} from "#schema/nfse/service_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { sum } from "../../../src/core/money/money.ts";
import { NOTES_APART } from "../../../src/modules/nfe/shared/codes.ts";
import { LEFT_OUT } from "../../../src/modules/reports/shared/values.ts";
import { situationLabel } from "../../../src/modules/nfse/shared/situations.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import { Content } from "../../core/content.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { greeting, sendMail, type MailFile } from "../../core/outbox.ts";
import { publicAddress } from "../../core/pages.ts";
import { path, rule } from "../../core/rules.ts";
import { tellSentOutside } from "../../core/takenAlong.ts";
import { zipInPortions } from "../../core/zip.ts";
import {
  chatText,
  countSent,
  demandRecipient,
  numbersOf,
  onlyCustomer,
  noteSending,
  sendDocuments,
  type Recipients,
  type SentDocuments,
} from "../nfe/shared/sending.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { defineSource } from "../reports/shared/sources.ts";
import { danfseName, danfsePdf, printed } from "./danfse.ts";
import { openNotes, publicPath } from "./links.ts";
import { listNotes } from "./nfse.rules.ts";
import { xmlOf } from "./shared/emission.ts";
import { keepNote, labelOf, noteEvent, notes } from "./shared/notes.ts";

/**
 * Hands out service notes and their XML and PDF through several doors: direct download, e-mail and
 * WhatsApp, public links, reports and a whole month as one bundle. Requests that name notes by id
 * turn them into stored notes first, and demandXml refuses a note without XML before a file of it
 * leaves. Deliveries and downloads are then written back to the note as events through leaveWord.
 * The month bundle works differently: its link carries just the month and the options, and the
 * content is built again from the stored notes at each opening.
 */
const { method } = NfseService;

/**
 * Turns a missing XML into a refusal that names the note and its situation, so callers can use the
 * result without checking it. sendNotes also calls it purely for that refusal.
 */
function demandXml(context: Context, note: NfseJson): MailFile {
  const xml = xmlOf(context, note);
  if (!xml) throw invalid(`A ${labelOf(note)} não tem XML: ela está ${situationLabel(note.situacao)}.`, "ids");
  return { name: `${danfseName(note)}.xml`, contentType: "application/xml", content: Buffer.from(xml) };
}

/**
 * Keeps the order and any duplicates of the ids. An empty or absent list is refused here, so
 * callers can count on at least one note.
 */
const chosen = (context: Context, ids: readonly string[] = []): NfseJson[] => {
  if (!ids.length) throw invalid("Escolha as notas.", "ids");
  return ids.map((id) => notes(context).get(id));
};

rule(method.imprimeDanfse, ({ ids }, context) => ({ data: JSON.stringify(printed(context, chosen(context, ids))) }));

rule(method.getDownloadLinkXml, ({ id = "" }, context) => {
  const { content } = demandXml(context, notes(context).get(id));
  // The file travels inside the link itself as base64, so following it needs no second request.
  return { link: `data:application/xml;base64,${Buffer.from(content).toString("base64")}` };
});

/**
 * Reads the note again by id instead of taking it from the caller, because drawing a PDF or
 * sending may have taken a while. The event is thus appended to the events stored now, not to an
 * older copy.
 */
function leaveWord(context: Context, id: string, tipo: TipoEventoNfseJson, address: string, text = ""): void {
  const note = notes(context).get(id);
  keepNote(context, { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, tipo, address, text)] });
}

// Called back with the outcome of a sending. An id that finds no note is passed over quietly,
// since the sending itself is already done.
noteSending("nfse", (context, id, { channel, address, reason }) => {
  if (!notes(context).find(id)) return;
  const sent = channel === "EMAIL" ? "TIPO_EVENTO_NFSE_EMAIL_ENVIADO" : "TIPO_EVENTO_NFSE_WHATSAPP";
  leaveWord(context, id, reason ? "TIPO_EVENTO_NFSE_EMAIL_FALHA" : sent, address, reason);
});

async function filesOf(context: Context, list: NfseJson[]): Promise<MailFile[]> {
  // Exactly NOTES_APART notes still go as separate files; one more turns them into a single zip,
  // which holds the XMLs without PDFs.
  if (list.length > NOTES_APART)
    return [
      {
        name: `${list.length}-notas-de-servico.zip`,
        contentType: "application/zip",
        content: await zipInPortions(list, (note) => demandXml(context, note)),
      },
    ];
  // All XMLs come first, then the PDFs, so 3 notes give 6 files. A note without XML is therefore
  // refused before any PDF is drawn.
  const files = list.map((note) => demandXml(context, note));
  // Let other requests run after each page, since drawing it takes a while.
  for (const note of list) {
    files.push(await danfsePdf(context, note));
    await breath();
  }
  return files;
}

/** Sends notes by several channels. If one fails, the others go on, and the message names it. */
async function sendNotes(context: Context, { ids = [], canal = "", ...request }: EnviaXmlNfseRequestJson) {
  const list = chosen(context, ids);
  // A value without a single digit counts as no number. Otherwise the text stays as typed here,
  // and the answer below reduces it to digits.
  const whatsappNumero = onlyNumber(request.whatsappNumero) ? request.whatsappNumero : "";
  // Naming one channel blanks the other's recipient, even if the request fills both. With an empty
  // canal both stay, and both are tried.
  const ways = {
    email: canal === "whatsapp" ? "" : request.email,
    whatsappNumero: canal === "email" ? "" : whatsappNumero,
  };
  // Without a number, answer the text for the user's own WhatsApp, where he chooses the contact.
  const isChatLink = canal === "whatsapp" && !whatsappNumero && !request.whatsappIntegrationId;
  if (!isChatLink) demandRecipient(ways);
  // The results are dropped; the loop runs for its refusals. It stands before the counting and
  // outside attempt, so one note without XML stops the whole request instead of ending up in
  // falhas after a part was sent.
  for (const note of list) demandXml(context, note);
  const publicDownloadLink = publicAddress(publicPath(context, ids));
  const documents: SentDocuments = {
    kind: "nfse",
    ids,
    numbers: numbersOf(list),
    total: sum(list.map(({ total }) => total)),
    customer: onlyCustomer(list.map(({ tomador }) => tomador?.nome)),
    customerId: onlyCustomer(list.map(({ tomador }) => tomador?.id)),
    link: publicDownloadLink,
    // A function, so that the PDFs are drawn when a channel asks for the files, not while this
    // object is put together.
    files: () => filesOf(context, list),
  };
  // Runs once for the request, before either channel is tried, so a channel that fails later does
  // not change this call.
  countSent(context, list, documents.customerId, ways);
  const falhas: string[] = [];
  // Serves one channel at a time: both recipients are blanked before the given one is put back.
  // Without that, the spread request would carry both recipients into each attempt. Gives the sent
  // text, or an empty string after a refusal.
  const attempt = async (name: string, to: Recipients, failed: () => void = () => {}) => {
    try {
      return await sendDocuments(context, documents, { ...request, email: "", whatsappNumero: "", ...to });
    } catch (error) {
      // Refusals alone are collected for the user. Another error goes up and ends the request,
      // including a channel not yet tried.
      if (!(error instanceof Refusal)) throw error;
      // Must come before failed(), which reads the last entry of falhas as the reason to record.
      falhas.push(`${name}: ${error.message}`);
      failed();
      return "";
    }
  };
  if (ways.email) {
    const { email } = ways;
    // If the e-mail is refused, all its notes get the failure event in one transaction.
    await attempt(email, { email }, () =>
      context.transaction(() =>
        ids.forEach((id) => leaveWord(context, id, "TIPO_EVENTO_NFSE_EMAIL_FALHA", email, falhas.at(-1))),
      ),
    );
  }
  // The chat text needs no attempt around it: isChatLink implies the WhatsApp channel, which has
  // already blanked the e-mail, so no other channel depends on it.
  const whatsappWebMessage = isChatLink
    ? await chatText(context, documents, request)
    : ways.whatsappNumero
      ? await attempt(ways.whatsappNumero, { whatsappNumero: ways.whatsappNumero })
      : "";
  // whatsappWebEnvios is filled when a number was given and its attempt gave back a text. A chat
  // link has a text but no number, so its list stays empty.
  return {
    publicDownloadLink,
    whatsappWebMessage,
    whatsappWebEnvios:
      whatsappWebMessage && ways.whatsappNumero
        ? [{ numero: onlyNumber(ways.whatsappNumero), mensagem: whatsappWebMessage }]
        : [],
    falhas,
  };
}
rule(method.enviaXml, (request, context) => sendNotes(context, request));

// --- Public links

rule(method.abreLinkDownload, async ({ token = "", id, tipo }, { store }) => {
  // The caller brings a token instead of a session, so the company's context comes out of the
  // link.
  const { context, data } = openNotes(store, token);
  // Notes that can no longer be found drop out of the list, and the link goes on working for the
  // others.
  const list = data.ids.flatMap((noteId) => notes(context).find(noteId) ?? []);
  const org = context.orgs.get(context.orgId);
  // Looks in the link's own list, not among all notes, so an id from outside the link is refused
  // even if such a note exists.
  const wanted = id ? list.find((note) => note.id === id) : undefined;
  if (id && !wanted) throw notFound("Esta nota não faz parte do link.");
  // Without an id no file is made and the answer is just the list. Any tipo other than XML gives
  // the PDF.
  const file = wanted && (tipo === "TIPO_DOWNLOAD_XML" ? demandXml(context, wanted) : await danfsePdf(context, wanted));
  // Comes after the file is made, so a failed drawing leaves no download event.
  if (wanted)
    context.transaction(() =>
      leaveWord(
        context,
        wanted.id!,
        "TIPO_EVENTO_NFSE_DOWNLOAD",
        "",
        tipo === "TIPO_DOWNLOAD_XML" ? "XML baixado pelo link" : "PDF baixado pelo link",
      ),
    );
  // Fields are picked one by one because this answer is public; a field added to the note does not
  // appear here by itself. An authorised note has an empty situacao, so only other situations
  // bring a label.
  return {
    empresa: org.name,
    logo: org.logoLink,
    notas: list.map((note) => ({
      id: note.id,
      numero: note.numero,
      codigoVerificacao: note.codigoVerificacao,
      tomador: note.tomador?.nome,
      dataHoraEmissao: note.dataHoraEmissao,
      dataCompetencia: note.dataCompetencia,
      total: note.total,
      situacao: note.situacao === "SITUACAO_AUTORIZADA" ? "" : situationLabel(note.situacao),
    })),
    ...(file && {
      arquivo: {
        nome: file.name,
        contentType: file.contentType,
        conteudo: Buffer.from(file.content).toString("base64"),
      },
    }),
  };
});

// Only records a download and serves no file. The user's name goes where a sending has its
// address.
rule(method.registraEventoDownload, ({ id = "", tipo }, context) => {
  context.transaction(() =>
    leaveWord(
      context,
      id,
      "TIPO_EVENTO_NFSE_DOWNLOAD",
      context.caller.user?.name ?? "",
      tipo === "TIPO_DOWNLOAD_XML" ? "XML baixado" : "PDF baixado",
    ),
  );
  return { sucesso: true };
});

/**
 * Notes in other situations stay among the rows but carry LEFT_OUT with the reason. Both the
 * report source and the report rule use these rows, so they agree.
 */
const rowsOf = (context: Context, request: ListNfseRequestJson) =>
  listNotes(context, request).map((note) => ({
    ...note,
    situacaoTexto: situationLabel(note.situacao),
    ...(note.situacao !== "SITUACAO_AUTORIZADA" && { [LEFT_OUT]: "notas não autorizadas" }),
  }));
defineSource("notasServico", {
  permission: "fiscal.nfse.consulta",
  run: (context, filter) => rowsOf(context, { filter }),
});

rule(method.report, async ({ tipoRelatorio, listNfseRequest = {} }, context) => ({
  response: await reportAnswer(context, {
    modulo: "nfse_relatorio",
    name: tipoRelatorio,
    data: { data: rowsOf(context, listNfseRequest) },
  }),
}));

// --- A month as one file

type Bundle = {
  /**
   * Counts from 1, so March is 3; monthOf subtracts one for Date.
   */
  mes: number;
  ano: number;
  /**
   * One XML that lists all notes, instead of one XML for each.
   */
  isOneFile: boolean;
  /**
   * Makes the result a zip even when isOneFile is set.
   */
  withPdf: boolean;
};
/**
 * Goes to both makeLink and openLink, and has to be the same in both.
 */
const BUNDLE = "nfse-month";
const BUNDLE_DAYS = 30;

const two = (value: number) => String(value).padStart(2, "0");
/**
 * March 2025 gives nfse_2025-03.xml as one file without PDFs, and nfse_2025-03.zip in the other
 * three cases.
 */
const nameOf = ({ ano, mes, isOneFile, withPdf }: Bundle) =>
  `nfse_${ano}-${two(mes)}.${isOneFile && !withPdf ? "xml" : "zip"}`;

/** Authorised notes of a month, without cancelled and replaced ones. */
function monthOf(context: Context, { mes = 0, ano = 0 }: DownloadXmlCompetenciaRequestJson): NfseJson[] {
  // Day 0 of the following month is the last day of this one: for 2/2024, Date(2024, 2, 0) is 29
  // February. This spares a table of month lengths and leap years.
  const [first, last] = [new Date(ano, mes - 1, 1), new Date(ano, mes, 0)].map((day) => day.toISOString());
  const list = listNotes(context, {
    situacao: ["SITUACAO_AUTORIZADA"],
    dataCompetenciaGte: first,
    dataCompetenciaLte: last,
    filter: { orderBy: [{ fieldName: "dataHoraEmissao" }] },
  });
  // An empty month is refused here, so neither a link nor a file is made for it.
  if (!list.length) throw invalid(`Não há NFS-e autorizada na competência ${two(mes)}/${ano}.`, "mes");
  return list;
}

/** Packs the month as it is when the link is opened, without notes cancelled since. */
async function contentOf(context: Context, bundle: Bundle): Promise<Uint8Array> {
  const list = monthOf(context, bundle);
  const all = () =>
    strToU8(
      `<?xml version="1.0" encoding="UTF-8"?><ListaNFSe>${list.map((note) => xmlOf(context, note)).join("")}</ListaNFSe>`,
    );
  // The same condition chooses the extension in nameOf and the content type of the public path.
  // Change all of them together, or the name will not fit the content.
  if (bundle.isOneFile && !bundle.withPdf) return all();
  // With PDFs, 3 notes give 4 entries if the XML is one file, and 6 if each note has its own.
  const files: { name: string; content: Uint8Array }[] = bundle.isOneFile
    ? [{ name: `nfse_${bundle.ano}-${two(bundle.mes)}.xml`, content: all() }]
    : list.map((note) => demandXml(context, note));
  if (bundle.withPdf) {
    for (const note of list) {
      const { name, content } = await danfsePdf(context, note);
      files.push({ name, content });
      await breath();
    }
  }
  return zipInPortions(files, (file) => file);
}

/**
 * Count and total describe the month at the time of the request. The link packs it again when
 * opened, so its content can differ from them later.
 */
function bundleOf(context: Context, request: DownloadXmlCompetenciaRequestJson) {
  const list = monthOf(context, request);
  const bundle: Bundle = {
    mes: request.mes!,
    ano: request.ano!,
    isOneFile: request.formato === "FORMATO_XML_COMPETENCIA_CONSOLIDADO",
    withPdf: Boolean(request.incluirPdf),
  };
  const link = publicAddress(`/api/public/notas-servico/${makeLink(context, BUNDLE, bundle, { days: BUNDLE_DAYS })}`);
  return { bundle, link, quantidadeNfse: list.length, valorTotal: sum(list.map(({ total }) => total)) };
}

// Open without a session: company, month and options all come from the token.
path(
  "GET",
  "/public/notas-servico/{token}",
  async ({ token }, { store }) => {
    const { context, data } = openLink<Bundle>(store, BUNDLE, String(token));
    return new Content(
      await contentOf(context, data),
      data.isOneFile && !data.withPdf ? "application/xml" : "application/zip",
      nameOf(data),
      true,
    );
  },
  { public: true },
);

rule(method.downloadXmlCompetencia, (request, context) => {
  const { bundle, ...answer } = bundleOf(context, request);
  return { ...answer, nomeArquivo: nameOf(bundle) };
});

rule(method.enviaXmlCompetencia, async (request, context) => {
  const { email = "", nomeDestinatario = "" } = request;
  const whatsappNumero = onlyNumber(request.whatsappNumero);
  // Comes before bundleOf, so a request without a recipient is refused before the month is read or
  // a link made.
  demandRecipient({ email, whatsappNumero });
  const { bundle, link, quantidadeNfse, valorTotal } = bundleOf(context, request);
  const month = `${two(bundle.mes)}/${bundle.ano}`;
  const { name: company } = context.orgs.get(context.orgId);
  const hello = nomeDestinatario ? `${greeting(nomeDestinatario)}. ` : "";
  const text = `${hello}Seguem as notas de serviço de ${company} da competência ${month}: ${quantidadeNfse} ${quantidadeNfse === 1 ? "nota" : "notas"}, no total de ${formataDinheiro(valorTotal)}.`;
  // Names the e-mail if both recipients are given, otherwise the number.
  tellSentOutside(context, `Notas de serviço de ${month}`, email || whatsappNumero, "enviou");
  if (email) {
    // The e-mail carries the file itself, while the WhatsApp text further down carries the link,
    // so the month is packed here only for an e-mail.
    const content = await contentOf(context, bundle);
    sendMail(context, {
      to: email,
      subject: `Notas de serviço de ${month}`,
      text,
      files: [
        {
          name: nameOf(bundle),
          contentType: nameOf(bundle).endsWith("xml") ? "application/xml" : "application/zip",
          content,
        },
      ],
    });
  }
  // Nothing goes out by WhatsApp from here: the text with the link is returned for the caller to
  // use.
  return {
    whatsappWebMessage: whatsappNumero ? `${text} ${link}` : "",
    publicDownloadLink: link,
    quantidadeNfse,
    valorTotal,
  };
});
