/** Notes on their way to people: printed, as XML, by mail, and behind links without sign-in. */
import { setImmediate as breath } from "node:timers/promises";
import { strToU8 } from "fflate";
import type { MessageJson } from "#schema/apps/message/message_pb.js";
import { InutilizacaoSchema } from "#schema/inutilizacao/inutilizacao_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { NfeEventoJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfceService, NfeEntradaService, NfeService, type NfeEnviaXmlRequestJson } from "#schema/nfe/service_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { isEmail } from "../../../src/core/format/text.ts";
import { sum } from "../../../src/core/money/money.ts";
import { fillVariables } from "../../../src/modules/messages/shared/variables.ts";
import { NOTES_APART } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind, type TipoDocumento } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, unavailable } from "../../core/errors.ts";
import { sendMail, type MailFile } from "../../core/outbox.ts";
import { escapeHtml, publicAddress } from "../../core/pages.ts";
import { inTurns } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { zipInTurns } from "../../core/zip.ts";
import { templateFor } from "../messages/shared/chosenTemplate.ts";
import { send, whatsAppOf } from "../messages/shared/sending.ts";
import { readOrder } from "../orders/shared/orders.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { boundDay } from "../titles/shared/queries.ts";
import { danfeData, danfeName, danfePdf, reportKey } from "./danfe.ts";
import { openNotes, publicPath } from "./links.ts";
import { keepNote, labelOf, noteEvent, noteOf, notes } from "./shared/notes.ts";
import { readXmlFile, voidingKey } from "./shared/xmlFiles.ts";

const xmlOf = ({ store, orgId }: Context, { chave = "", tipo }: NfeJson): string =>
  readXmlFile(store, orgId, noteKind(tipo).isIncoming ? "received" : "authorised", chave);

function demandXml(context: Context, note: NfeJson): MailFile {
  const xml = xmlOf(context, note);
  if (!xml) throw invalid(`A ${labelOf(note)} não tem XML: ela está ${note.situacao}.`, "ids");
  return { name: `${danfeName(note)}.xml`, contentType: "application/xml", content: Buffer.from(xml) };
}

const AT_ONCE = 200;

/** Sends a message, and leaves word of it in its notes; in the later ones of very many when others had their turn. */
async function sendWithWord(context: Context, list: NfeJson[], event: NfeEventoJson, sendNow: () => void): Promise<void> {
  const leaveWord = ({ id }: NfeJson) => {
    const note = notes(context).get(id!);
    keepNote(context, { ...note, eventos: [...(note.eventos ?? []), event] });
  };
  context.transaction(() => {
    sendNow();
    list.slice(0, AT_ONCE).forEach(leaveWord);
  });
  await inTurns(list.slice(AT_ONCE), leaveWord, (turn) => context.transaction(turn));
}

/** "3051, 3052", or "3051 e mais 109 notas". */
const numbersOf = (list: NfeJson[]) =>
  list.length > NOTES_APART ? `${list[0].numero} e mais ${list.length - 1} notas` : list.map(({ numero }) => numero).join(", ");

async function filesOf(context: Context, list: NfeJson[]): Promise<MailFile[]> {
  if (list.length > NOTES_APART) {
    const content = await zipInTurns(list, (note) => demandXml(context, note));
    return [{ name: `${list.length}-notas.zip`, contentType: "application/zip", content }];
  }
  const files = list.map((note) => demandXml(context, note));
  // Drawing a page takes a moment: others get their turn after each.
  for (const note of list) {
    files.push(await danfePdf(context, note));
    await breath();
  }
  return files;
}

/** What a message about notes may name. */
function valuesOf(context: Context, list: NfeJson[], name = "", link: string): Record<string, string> {
  const org = context.orgs.get(context.orgId);
  return {
    "cliente.nome": name || list[0].pessoa?.nome || "",
    "empresa.nome": org.orgCodinome || org.name || "",
    "empresa.telefone": org.telefone ?? "",
    "nota.numero": numbersOf(list),
    "nota.valor": formataDinheiro(sum(list.map(({ total }) => total))),
    "nota.link": link,
  };
}

const SENT = "fiscal.nota.emitida";

async function sendByMail(context: Context, list: NfeJson[], link: string, request: NfeEnviaXmlRequestJson): Promise<void> {
  const { email = "", messageTemplateId, emailIntegrationId } = request;
  const channel = "CHANNEL_EMAIL" as const;
  const template = await templateFor(context, { eventType: SENT, channel, id: messageTemplateId });
  const values = valuesOf(context, list, "", link);
  const content = fillVariables(template.content ?? "", values, escapeHtml);
  const files = await filesOf(context, list);
  const message: MessageJson = {
    channel, type: "MESSAGE_TYPE_NOTICE", participantIds: [email], title: fillVariables(template.subject ?? "", values), content,
    integrationId: emailIntegrationId || template.integrationId, documentId: list[0].id,
  };
  await sendWithWord(context, list, noteEvent(context, "EMAIL_ENVIADO", `E-mail enviado para ${email}`), () => void send(context, [message], undefined, files));
}

/** Through one of the company's accounts; without one the answer is the text that the user sends himself. */
async function sendByWhatsApp(context: Context, list: NfeJson[], link: string, request: NfeEnviaXmlRequestJson): Promise<string> {
  const { whatsappNumero = "", whatsappNomeDestinatario, whatsappIntegrationId, messageTemplateId: id, whatsappTemplateName: name, whatsappTemplateLanguage: language } = request;
  const channel = whatsAppOf(context, whatsappIntegrationId);
  const template = await templateFor(context, { eventType: SENT, channel, id, name, language });
  const content = fillVariables(template.content ?? "", valuesOf(context, list, whatsappNomeDestinatario, link));
  await sendWithWord(context, list, noteEvent(context, "WHATSAPP", `WhatsApp para ${whatsappNumero}`), () => {
    if (!whatsappIntegrationId) return;
    send(context, [{ channel, type: "MESSAGE_TYPE_NOTICE", participantIds: [whatsappNumero], content, integrationId: whatsappIntegrationId, documentId: list[0].id }]);
  });
  return whatsappIntegrationId ? "" : content;
}

async function sendNotes(context: Context, tipo: TipoDocumento, request: NfeEnviaXmlRequestJson) {
  const { ids = [], email = "", whatsappNumero = "" } = request;
  const chosen = ids.map((id) => noteOf(context, id, tipo));
  if (!chosen.length) throw invalid("Escolha as notas.", "ids");
  if (!email && !whatsappNumero) throw invalid("Informe o e-mail ou o WhatsApp do destinatário.", "email");
  if (email && !isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
  for (const note of chosen) demandXml(context, note);
  const publicDownloadLink = publicAddress(publicPath(context, ids));
  if (email) await sendByMail(context, chosen, publicDownloadLink, request);
  const whatsappWebMessage = whatsappNumero ? await sendByWhatsApp(context, chosen, publicDownloadLink, request) : "";
  return { publicDownloadLink, whatsappWebMessage };
}

function serve(tipo: TipoDocumento, { method }: typeof NfeService | typeof NfceService | typeof NfeEntradaService): void {
  rule(method.danfe, ({ ids = [] }, context) => ({
    danfeTipo: "DANFE_TIPO_REPORT" as const,
    danfeResponseList: ids.map((id) => {
      const note = noteOf(context, id, tipo);
      const { numero = 0, serie = 0, chave } = note;
      return { numero, serie, chave, danfeData: JSON.stringify(danfeData(context, note)), filename: danfeName(note) };
    }),
  }));
  rule(method.enviaXml, async (request, context) => sendNotes(context, tipo, request));
  rule(method.getDownloadLinkXml, ({ id }, context) => {
    const note = noteOf(context, id, tipo);
    const { content } = demandXml(context, note);
    return { url: `data:application/xml;base64,${Buffer.from(content).toString("base64")}` };
  });
  rule(method.explainRejection, () => {
    throw unavailable("A explicação por IA");
  });
}

serve("nfe", NfeService);
serve("nfce", NfceService);
serve("nfeentrada", NfeEntradaService);

rule(NfeService.method.enviaXmlsPeriodo, async ({ email = "", dataInicial, dataFinal, tipoDocumento }, context) => {
  if (!isEmail(email)) throw invalid("Informe um e-mail válido.", "email");
  if (!dataInicial || !dataFinal) throw invalid("Informe o período.", "dataInicial");
  const [first, last] = [dataInicial, dataFinal].map(boundDay);
  const during = (fieldName: string): FilterConditionJson[] => [
    { fieldName, fieldType: "DATE_TIME", operator: "GTE", value: first },
    { fieldName, fieldType: "DATE_TIME", operator: "LTE", value: last },
  ];
  const files: Record<string, Uint8Array> = {};
  let cancelled = 0;
  const count = (tipo: TipoDocumento): number => {
    if (tipoDocumento && tipoDocumento !== tipo) return 0;
    let found = 0;
    for (const note of notes(context).iterate({ match: { tipo }, conditions: during("dataHoraEmissao") })) {
      const xml = xmlOf(context, note);
      if (!xml) continue;
      // Whoever books all files of a folder must not book these.
      const isCancelled = note.situacao === "CANCELADA";
      const folder = isCancelled ? `${tipo}/canceladas` : tipo;
      files[`${folder}/${danfeName(note)}.xml`] = strToU8(xml);
      const event = isCancelled && readXmlFile(context.store, context.orgId, "cancelled", note.chave ?? "");
      if (event) files[`${folder}/${danfeName(note)}-cancelamento.xml`] = strToU8(event);
      for (let count = 1, letter; (letter = readXmlFile(context.store, context.orgId, "corrected", `${note.chave}-${count}`)); count++) {
        files[`${folder}/${danfeName(note)}-correcao-${count}.xml`] = strToU8(letter);
      }
      if (isCancelled) cancelled++;
      found++;
    }
    return found;
  };
  const [qtdeNfe, qtdeNfce, qtdeNfeEntrada] = [count("nfe"), count("nfce"), count("nfeentrada")];
  const voidings = context.records(InutilizacaoSchema).list({
    match: { situacao: "AUTORIZADA", ...(tipoDocumento && { modelo: tipoDocumento }) },
    conditions: during("dataHoraAutorizacao"),
  });
  let qtdeInutilizacao = 0;
  for (const { id, modelo, serie, numeroInicial, numeroFinal, dataHoraAutorizacao } of voidings) {
    const xml = readXmlFile(context.store, context.orgId, "voided", voidingKey(id, dataHoraAutorizacao));
    if (!xml) continue;
    files[`inutilizacoes/${modelo}-serie-${serie ?? 0}-${numeroInicial}-a-${numeroFinal}.xml`] = strToU8(xml);
    qtdeInutilizacao++;
  }
  if (!Object.keys(files).length) throw invalid("Não há XML de notas neste período.");
  const content = await zipInTurns(Object.entries(files), ([name, content]) => ({ name, content }));
  sendMail(context, {
    to: email,
    subject: "XMLs das notas fiscais",
    text: `Seguem os XMLs das notas de ${context.orgs.get(context.orgId).name}: ${qtdeNfe} NF-e, ${qtdeNfce} NFC-e e ${qtdeNfeEntrada} notas de entrada.${cancelled ? ` As canceladas (${cancelled}) estão em pastas próprias, com os XMLs do cancelamento.` : ""}${qtdeInutilizacao ? ` Há também ${qtdeInutilizacao} de números inutilizados.` : ""}`,
    files: [{ name: `xmls_${first}_${last}.zip`, contentType: "application/zip", content }],
  });
  return { status: "ENVIADO", qtdeNfe, qtdeNfce, qtdeNfeEntrada, qtdeInutilizacao };
});

rule(NfeService.method.report, async ({ tipoRelatorio, listRequest, mail }, context) => {
  const [id] = listRequest?.ids ?? [];
  const note = noteOf(context, id);
  const produtos = (note.produtos ?? []).filter(({ entradaAlteracaoPreco }) => entradaAlteracaoPreco);
  return { response: await reportAnswer(context, { modulo: "nfe_relatorio", name: tipoRelatorio, data: { ...note, produtos }, mail }) };
});

rule(NfeService.method.abreLinkDownload, async ({ token = "", id, tipo }, { store }) => {
  const { context, data } = openNotes(store, token);
  const list = data.ids.flatMap((noteId) => notes(context).find(noteId) ?? []);
  const org = context.orgs.get(context.orgId);
  const wanted = id ? list.find((note) => note.id === id) : undefined;
  if (id && !wanted) throw notFound("Esta nota não faz parte do link.");
  const file = wanted && (tipo === "TIPO_ARQUIVO_LINK_DOWNLOAD_XML" ? demandXml(context, wanted) : await danfePdf(context, wanted));
  return {
    empresa: org.name,
    logo: org.logoLink,
    notas: list.map((note) => ({
      id: note.id, numero: note.numero, serie: note.serie, chave: note.chave, destinatario: note.pessoa?.nome, dataHoraEmissao: note.dataHoraEmissao, total: note.total,
    })),
    ...(file && { arquivo: { nome: file.name, contentType: file.contentType, conteudo: Buffer.from(file.content).toString("base64") } }),
  };
});

rule(PedidoService.method.dfeDanfe, async ({ id = "", tipo, format }, context) => {
  const order = readOrder(context, id);
  const noteId = tipo === "nfce" ? order.nfceId : order.nfeId;
  if (!noteId) throw invalid("Este pedido não tem nota para imprimir.");
  const note = notes(context).get(noteId);
  if (format === "DANFE_FORMAT_PDF") return { response: { pdfBase64: Buffer.from((await danfePdf(context, note)).content).toString("base64") } };
  return { response: await reportAnswer(context, { modulo: reportKey(note), data: danfeData(context, note) }) };
});
