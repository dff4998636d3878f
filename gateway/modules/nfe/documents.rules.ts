/** Delivers notes to people: printed, as XML, by e-mail, and by public links. */
import { setImmediate as breath } from "node:timers/promises";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfceService, NfeEntradaService, NfeService, type NfeEnviaXmlRequestJson } from "#schema/nfe/service_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import { dayText } from "../../../src/core/money/days.ts";
import { sum } from "../../../src/core/money/money.ts";
import { NOTES_APART } from "../../../src/modules/nfe/shared/codes.ts";
import type { TipoDocumento } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { sendMail, type MailFile } from "../../core/outbox.ts";
import { publicAddress } from "../../core/pages.ts";
import { mapInPortions } from "../../core/pieces.ts";
import { Content } from "../../core/content.ts";
import { tellSentOutside } from "../../core/takenAlong.ts";
import { path, rule } from "../../core/rules.ts";
import { zipInPortions } from "../../core/zip.ts";
import { periodXmls } from "../nfse/shared/periodXmls.ts";
import { noteOn } from "../../../src/modules/orders/shared/notes.ts";
import { FILED, notePaper } from "../orders/shared/copies.ts";
import { orders, readOrder } from "../orders/shared/orders.ts";
import { deliverXmls, wholeMonths } from "../partner/shared/deliveries.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { boundDay } from "../titles/shared/queries.ts";
import { danfeData, danfePdf, reportKey } from "./danfe.ts";
import { explain } from "./shared/explain.ts";
import { listNotes } from "./nfe.rules.ts";
import { openNotes, publicPath } from "./links.ts";
import { ordersOf } from "./shared/noteSales.ts";
import { keepNote, labelOf, noteEvent, noteOf, notes } from "./shared/notes.ts";
import { danfeName, xmlOf } from "./shared/noteXml.ts";
import {
  countSent,
  demandRecipient,
  noteSending,
  numbersOf,
  onlyCustomer,
  sendDocuments,
  type SentDocuments,
} from "./shared/sending.ts";

/**
 * Builds a note's XML attachment, or refuses with an error tied to the "ids" field that names the
 * note and its situacao. sendNotes also calls it just for that refusal.
 */
function demandXml(context: Context, note: NfeJson): MailFile {
  const xml = xmlOf(context, note);
  if (!xml) throw invalid(`A ${labelOf(note)} não tem XML: ela está ${note.situacao}.`, "ids");
  return { name: `${danfeName(note)}.xml`, contentType: "application/xml", content: Buffer.from(xml) };
}

/**
 * Up to NOTES_APART notes, each note gives two files, with all XMLs first and the PDFs after them
 * in the same order: 3 notes give 6 files. Above that the result is a single zip of XMLs, and no
 * PDF is drawn.
 */
async function filesOf(context: Context, list: NfeJson[]): Promise<MailFile[]> {
  if (list.length > NOTES_APART) {
    const content = await zipInPortions(list, (note) => demandXml(context, note));
    return [{ name: `${list.length}-notas.zip`, contentType: "application/zip", content }];
  }
  // Collecting every XML before the first PDF means that a note without XML fails here, before the
  // slow drawing starts.
  const files = list.map((note) => demandXml(context, note));
  // Let other requests run after each page, since drawing it takes a while.
  for (const note of list) {
    files.push(await danfePdf(context, note));
    await breath();
  }
  return files;
}

// Writes the outcome of a sending back into the note's own events. A reason is tested first, so it
// gives a failure event before the channel is looked at.
noteSending("nfe", (context, id, { channel, address, reason }) => {
  const note = notes(context).find(id);
  // A note that can't be found any more is passed over, as there is nothing left to write the
  // event on.
  if (!note) return;
  const event = reason
    ? noteEvent(context, "EMAIL_FALHA", `Falha no envio de e-mail para ${address}: ${reason}`)
    : channel === "EMAIL"
      ? noteEvent(context, "EMAIL_ENVIADO", `E-mail enviado para ${address}`)
      : noteEvent(context, "WHATSAPP", `WhatsApp para ${address}`);
  // The new event goes after the existing ones, and a note without eventos starts a list with it.
  keepNote(context, { ...note, eventos: [...(note.eventos ?? []), event] });
});

/**
 * Every check comes before the link, the count and the sending, so a refused request leaves none
 * of these behind.
 */
async function sendNotes(context: Context, tipo: TipoDocumento, request: NfeEnviaXmlRequestJson) {
  const { ids = [] } = request;
  const chosen = ids.map((id) => noteOf(context, id, tipo));
  if (!chosen.length) throw invalid("Escolha as notas.", "ids");
  demandRecipient(request);
  // The returned files are dropped, as the call matters for its throw: one note without XML stops
  // the whole request, before a link exists for it.
  for (const note of chosen) demandXml(context, note);
  const publicDownloadLink = publicAddress(publicPath(context, ids));
  const documents: SentDocuments = {
    kind: "nfe",
    ids,
    numbers: numbersOf(chosen),
    total: sum(chosen.map(({ total }) => total)),
    customer: onlyCustomer(chosen.map(({ pessoa }) => pessoa?.nome)),
    customerId: onlyCustomer(chosen.map(({ pessoa }) => pessoa?.id)),
    link: publicDownloadLink,
    // A function instead of a list, so the PDFs or the zip are built only when sendDocuments asks
    // for them.
    files: () => filesOf(context, chosen),
  };
  // Runs before the sending, so it has already happened if sendDocuments then fails.
  countSent(context, chosen, documents.customerId, request);
  return { publicDownloadLink, whatsappWebMessage: await sendDocuments(context, documents, request) };
}

// Address of an NFC-e's XML, as stored in its order, from which other programs fetch it.
path(
  "GET",
  "/public/notas/{token}/xml",
  ({ token }, { store }) => {
    // The rule is public, so the context comes from the token and not from a caller who has signed
    // in.
    const { context, data } = openNotes(store, String(token));
    // One address serves one XML: a link made for several notes gives that of the first id.
    const { content, contentType, name } = demandXml(context, notes(context).get(data.ids[0] ?? ""));
    return new Content(Buffer.from(content), contentType, name);
  },
  { public: true },
);

/**
 * Registers the same four rules for one kind of note. The kind is fixed here and goes with the id
 * into each noteOf lookup, so the services have to share these method names.
 */
function serve(
  tipo: TipoDocumento,
  { method }: typeof NfeService | typeof NfceService | typeof NfeEntradaService,
): void {
  rule(method.danfe, async ({ ids = [] }, context) => ({
    danfeTipo: "DANFE_TIPO_REPORT" as const,
    danfeResponseList: await mapInPortions(ids, (id) => {
      const note = noteOf(context, id, tipo);
      // The number of ids requested decides this for all notes alike: from FILED on, notePaper is
      // called for none of their sales.
      if (ids.length < FILED) for (const sale of ordersOf(note)) notePaper(context, orders(context).find(sale));
      const { numero = 0, serie = 0, chave } = note;
      return { numero, serie, chave, danfeData: JSON.stringify(danfeData(context, note)), filename: danfeName(note) };
    }),
  }));
  rule(method.enviaXml, async (request, context) => sendNotes(context, tipo, request));
  rule(method.getDownloadLinkXml, ({ id }, context) => {
    const note = noteOf(context, id, tipo);
    const { content } = demandXml(context, note);
    // The XML travels inside the address itself, so no file has to be stored: content of <a/>
    // would end in "base64,PGEvPg==".
    return { url: `data:application/xml;base64,${Buffer.from(content).toString("base64")}` };
  });
  rule(method.explainRejection, ({ id, aiIntegrationId }, context) => {
    const note = noteOf(context, id, tipo);
    // Takes the last entry of rejeicoes. Without any, codigo and mensagem reach explain as
    // undefined.
    const { cstat, mensagem } = note.rejeicoes?.at(-1) ?? {};
    return explain(context, `A ${labelOf(note)}`, { codigo: cstat, mensagem }, aiIntegrationId);
  });
}

serve("nfe", NfeService);
serve("nfce", NfceService);
serve("nfeentrada", NfeEntradaService);

// Checks the request, then hands deliverXmls two steps: pack gathers the zip and its counts, and
// send mails that result and forms the answer.
rule(NfeService.method.enviaXmlsPeriodo, async ({ email = "", dataInicial, dataFinal, tipoDocumento }, context) => {
  if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
  if (!dataInicial || !dataFinal) throw invalid("Informe o período.", "dataInicial");
  const [first = "", last = ""] = [dataInicial, dataFinal].map(boundDay);
  const pack = () => periodXmls(context, first, last, tipoDocumento);
  const send = ({ content, name, cancelled, ...counts }: Awaited<ReturnType<typeof pack>>) => {
    // CT-e and MDF-e counts are split off here because the answer returns only known; they appear
    // in the mail text alone, as does cancelled.
    const { qtdeCte, qtdeMdfe, ...known } = counts;
    const { qtdeNfe, qtdeNfce, qtdeNfeEntrada, qtdeNfse, qtdeInutilizacao } = known;
    tellSentOutside(context, name, email, "enviou");
    const org = context.orgs.get(context.orgId);
    // One count above zero brings in the whole sentence, so 0 CT-e and 2 MDF-e are both mentioned.
    const cargo = qtdeCte || qtdeMdfe ? ` Também seguem ${qtdeCte} CT-e e ${qtdeMdfe} MDF-e.` : "";
    sendMail(context, {
      to: email,
      subject: `XMLs das notas fiscais de ${dayText(first)} a ${dayText(last)}, ${org.name}`,
      text: `Seguem os XMLs das notas de ${org.name}: ${qtdeNfe} NF-e, ${qtdeNfce} NFC-e, ${qtdeNfse} NFS-e e ${countText(qtdeNfeEntrada, "nota de entrada", "notas de entrada")}.${cargo}${cancelled ? ` As canceladas (${cancelled}) estão em pastas próprias, com os XMLs do cancelamento.` : ""}${qtdeInutilizacao ? ` Há também ${qtdeInutilizacao} de números inutilizados.` : ""}`,
      files: [{ name, contentType: "application/zip", content }],
    });
    return { status: "ENVIADO", ...known };
  };
  // A request narrowed by tipoDocumento passes an empty list in place of the period's whole
  // months.
  return deliverXmls(context.store, context.orgId, tipoDocumento ? [] : wholeMonths(first, last), pack, send);
});

const PRICES = "NfeAlteracaoPreco";
/**
 * The default limit asks for one more, 501, so that exactly 500 notes can be told from too many. A
 * limit given by the caller is used as it is, but more than 500 results are still refused.
 */
const MOST_REPORTED = 500;

rule(NfeService.method.report, async ({ tipoRelatorio = "", listRequest = {}, mail }, context) => {
  if (tipoRelatorio !== PRICES)
    throw invalid(`Não existe o relatório "${tipoRelatorio}". Use ${PRICES}.`, "tipoRelatorio");
  // Only accepted notes have changed prices.
  const filter = { ...listRequest.filter, limit: listRequest.filter?.limit || MOST_REPORTED + 1 };
  const { list } = listNotes(context, "nfeentrada", { ...listRequest, filter });
  if (!list.length) throw notFound("Nenhuma nota de entrada corresponde à escolha.");
  if (list.length > MOST_REPORTED)
    throw invalid(`São mais de ${MOST_REPORTED} notas. Escolha um período menor.`, "listRequest");
  // Keeps the items marked with entradaAlteracaoPreco. A note without such items stays in the list
  // with empty produtos.
  const notas = list.map((note) => ({
    ...note,
    produtos: (note.produtos ?? []).filter(({ entradaAlteracaoPreco }) => entradaAlteracaoPreco),
  }));
  // In data, produtos must follow the spread of the first note, whose own items it replaces with
  // those of all notes: 2 and 3 changed items give 5.
  return {
    response: await reportAnswer(context, {
      modulo: "nfe_relatorio",
      name: tipoRelatorio,
      // Keep the first note at the top level too, for companies' own layouts of a single note.
      data: { ...notas[0], produtos: notas.flatMap(({ produtos }) => produtos), notas },
      mail,
    }),
  };
});

// With a token alone it answers the list of notes for the page; with an id as well, it adds that
// note's file.
rule(NfeService.method.abreLinkDownload, async ({ token = "", id, tipo }, { store }) => {
  const { context, data } = openNotes(store, token);
  // Notes of the link that are no longer found drop out of the list instead of failing the whole
  // page.
  const list = data.ids.flatMap((noteId) => notes(context).find(noteId) ?? []);
  const org = context.orgs.get(context.orgId);
  // The id is sought only among the link's own notes, so a token can't open another note of the
  // same company.
  const wanted = id ? list.find((note) => note.id === id) : undefined;
  if (id && !wanted) throw notFound("Esta nota não faz parte do link.");
  // Nothing is drawn without an id. Any tipo other than the XML one, even a missing one, gives the
  // PDF.
  const file =
    wanted &&
    (tipo === "TIPO_ARQUIVO_LINK_DOWNLOAD_XML" ? demandXml(context, wanted) : await danfePdf(context, wanted));
  return {
    empresa: org.name,
    logo: org.logoLink,
    notas: list.map((note) => ({
      id: note.id,
      numero: note.numero,
      serie: note.serie,
      chave: note.chave,
      destinatario: note.pessoa?.nome,
      dataHoraEmissao: note.dataHoraEmissao,
      total: note.total,
      cancelada: note.situacao === "CANCELADA",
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

rule(PedidoService.method.dfeDanfe, async ({ id = "", tipo, format }, context) => {
  const order = readOrder(context, id);
  // Any tipo but "nfce" looks for the order's "nfe" note.
  const noteId = noteOn(order, tipo === "nfce" ? "nfce" : "nfe").id;
  if (!noteId) throw invalid("Este pedido não tem nota para imprimir.");
  const note = notes(context).get(noteId);
  // Called before the format is chosen, so it covers both the PDF and the report answer.
  notePaper(context, order);
  if (format === "DANFE_FORMAT_PDF")
    return { response: { pdfBase64: Buffer.from((await danfePdf(context, note)).content).toString("base64") } };
  return { response: await reportAnswer(context, { modulo: reportKey(note), data: danfeData(context, note) }) };
});
