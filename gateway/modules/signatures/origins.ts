/** Records that can be signed: how each becomes a PDF, and what happens when all have signed. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { EnvelopeJson, OriginModuleJson, SignerJson } from "#schema/esign/esign_pb.js";
import { LegalDocumentSchema } from "#schema/legaldocs/documents_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { RdoSchema } from "#schema/rdo/rdo_pb.js";
import { ReciboSchema, ReciboService } from "#schema/recibo/recibo_pb.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import { dayText, today } from "../../../src/core/money/days.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { printedReport } from "../../../src/modules/services/shared/printedReport.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { callRule } from "../../core/rules.ts";
import { changeOrder, readOrder, withEvent } from "../orders/shared/orders.ts";
import { signedQuote } from "../orders/shared/signedQuote.ts";
import { makeReportFile, reportAnswer } from "../reports/shared/files.ts";
import { shower } from "../services/shared/ofOrder.ts";
import { dataOf, isOutdated, partyText, plain, resolve } from "./texts.ts";

/**
 * Only legal documents fill in signers, from their parties; the other kinds of record leave it
 * out.
 */
export interface Printed {
  title: string;
  content: Uint8Array;
  /** Signers that the record itself names. */
  signers?: SignerJson[];
}

/**
 * Turns the answer of a print rule or report into PDF bytes. A missing answer arrives as an empty
 * object and fails on the template check, while empty data is drawn as an empty object instead of
 * breaking JSON.parse.
 */
async function pdfOf(context: Context, { template = "", data = "" }: ResponseJson, name: string): Promise<Uint8Array> {
  if (!template) throw invalid(`${name} não tem um modelo de impressão.`);
  const file = await makeReportFile(context, {
    report: { template, descricao: name },
    data: JSON.parse(data || "{}"),
    format: "REPORT_FORMAT_PDF",
    name,
  });
  // Asking for PDF does not settle what comes back, as that depends on the template, so the type
  // of the finished file is checked before anyone gets to sign it.
  if (file.contentType !== "application/pdf")
    throw invalid(`O modelo de impressão de ${name} não gera PDF. Use um modelo em blocos.`);
  return file.content;
}

/**
 * The order is read for its label only; what gets printed comes from the order service's own print
 * rule, so the signed PDF follows the same path as a normal printout.
 */
async function ofOrder(context: Context, id: string): Promise<Printed> {
  const order = readOrder(context, id);
  const { response = {} } = await callRule(PedidoService.method.printPedido, { ids: [id] }, context);
  return { title: documentLabel(order), content: await pdfOf(context, response, documentLabel(order)) };
}

/**
 * Checks run from cheap to costly before anything is drawn: the right to read, approval, data
 * unchanged since approval, and no open issues in the resolved text.
 */
async function ofLegal(context: Context, id: string): Promise<Printed> {
  context.demand("juridico.documento.consulta");
  const document = context.records(LegalDocumentSchema).get(id);
  const name = `Contrato gerado nº ${document.number} - ${document.title ?? ""}`;
  if (document.status !== "DOCUMENT_STATUS_APPROVED")
    throw invalid(`O contrato nº ${document.number} precisa ser aprovado antes de ir para assinatura.`);
  // The sales rules use this same test to cancel envelopes already sent; here it keeps an outdated
  // text from being sent at all.
  if (isOutdated(context, document))
    throw invalid(
      `O contrato nº ${document.number} foi aprovado com dados que mudaram depois. Reabra-o, confira o texto e aprove de novo.`,
    );
  // Markers are filled in with current data. A single issue stops the document, and only the first
  // is named, so a user may meet them one after another.
  const { lines, issues } = resolve(document.blocks ?? [], dataOf(context, document));
  if (issues.length) throw invalid(`O contrato nº ${document.number} tem pendências: ${issues[0]!.text}.`);
  // Without a city the place would start with ", ", which the replace removes. A line that lacks a
  // number or a title gets no dash, and table rows become one text line each, with cells parted by
  // bars.
  const data = {
    titulo: document.title || name,
    local: `${context.orgs.find(context.orgId)?.endCidade ?? ""}, ${dayText(today())}`.replace(/^, /, ""),
    partes: (document.parties ?? []).map((party) => ({ texto: partyText(party) })),
    linhas: lines.map(({ number, title, text, rows }) => ({
      cabeca: [number, plain(title)].filter(Boolean).join(" - "),
      texto: plain(text),
      celulas: rows.map((cells) => cells.map(plain).join("  |  ")).join("\n"),
    })),
  };
  // All parties appear in the text above, but those marked as not signing or without a name get no
  // signer. Every role other than witness signs as a party.
  const signers = (document.parties ?? [])
    .filter(({ notSigning, name: own }) => !notSigning && own)
    .map(({ name: own, email, phone, document: cpf, role }): SignerJson => ({
      name: own,
      email,
      phone,
      cpf,
      role: role === "PARTY_ROLE_WITNESS" ? "SIGNER_ROLE_WITNESS" : "SIGNER_ROLE_PARTY",
    }));
  return {
    title: name,
    signers,
    content: await pdfOf(context, await reportAnswer(context, { modulo: "juridico_documento", data }), name),
  };
}

/**
 * The four kinds of sale share one schema. A module that is absent here, such as an upload, has no
 * record to compare.
 */
const schemas: Partial<Record<OriginModuleJson, DescMessage>> = {
  ORIGIN_MODULE_ORDER: PedidoSchema,
  ORIGIN_MODULE_CONTRACT: PedidoSchema,
  ORIGIN_MODULE_SERVICE_ORDER: PedidoSchema,
  ORIGIN_MODULE_QUOTE: PedidoSchema,
  ORIGIN_MODULE_LEGAL_DOCUMENT: LegalDocumentSchema,
  ORIGIN_MODULE_RECEIPT: ReciboSchema,
  ORIGIN_MODULE_DAILY_REPORT: RdoSchema,
};

/** The record as it stands, to compare with once its PDF is drawn: others write in it meanwhile. */
export function storedText({ store, orgId }: Context, module: OriginModuleJson | undefined, id: string): string {
  // Reads the stored data directly, without the additions that printing makes. Modules without a
  // schema give an empty text, so comparing before and after finds no change for them.
  const desc = module && schemas[module];
  return desc ? JSON.stringify(store.get(desc.typeName, orgId, id)?.data) : "";
}

export async function printed(context: Context, module: OriginModuleJson | undefined, id: string): Promise<Printed> {
  switch (module) {
    case "ORIGIN_MODULE_ORDER":
    case "ORIGIN_MODULE_CONTRACT":
    case "ORIGIN_MODULE_SERVICE_ORDER":
    case "ORIGIN_MODULE_QUOTE":
      return ofOrder(context, id);
    case "ORIGIN_MODULE_LEGAL_DOCUMENT":
      return ofLegal(context, id);
    // tellOrigin sets concluidoEm once all have signed, so this refuses a second signature; a
    // receipt that was merely sent still passes here.
    case "ORIGIN_MODULE_RECEIPT": {
      context.demand("financeiro.recibo.consulta");
      const receipt = context.records(ReciboSchema).get(id);
      if (receipt.assinatura?.concluidoEm) throw invalid(`O recibo nº ${receipt.numero} já está assinado.`);
      const { response = {} } = await callRule(ReciboService.method.imprimirRecibo, { id }, context);
      return {
        title: `Recibo nº ${receipt.numero}`,
        content: await pdfOf(context, response, `Recibo nº ${receipt.numero}`),
      };
    }
    // A signed report is tested first to get its own message, since it would otherwise fail the
    // next check and be called a draft.
    case "ORIGIN_MODULE_DAILY_REPORT": {
      context.demand("vendas.os.rdo.consulta");
      const report = shower(context)(context.records(RdoSchema).get(id));
      if (report.status === "RDO_STATUS_ASSINADO") throw invalid(`O relatório ${report.codigo} já está assinado.`);
      // Require a finished report: a signed one cannot be corrected, and unchecked hours would block the billing of the order.
      if (report.status !== "RDO_STATUS_FINALIZADO")
        throw invalid(`O relatório ${report.codigo} ainda é um rascunho. Finalize-o antes de enviar para assinatura.`);
      const title = `Relatório diário ${report.codigo}`;
      return {
        title,
        content: await pdfOf(
          context,
          await reportAnswer(context, { modulo: "rdo_impressao", data: { data: [printedReport(report)] } }),
          title,
        ),
      };
    }
    // Uploads end here too: their PDF comes from the user, so there is nothing to draw.
    default:
      throw invalid("Este tipo de documento não pode ser assinado.");
  }
}

/** Updates the record when it was sent for signature, and when all have signed. */
export function tellOrigin(
  context: Context,
  { id = "", module, recordId = "", verificationCode, completedAt, title, signers = [] }: EnvelopeJson,
): void {
  // An envelope made from an uploaded file names no record, so there is nothing to update.
  if (!recordId) return;
  if (module === "ORIGIN_MODULE_RECEIPT") {
    // The signature entry is replaced as a whole. Sending stores just the envelope id, which also
    // clears the code and date of an earlier one; completion adds them again. A receipt deleted
    // meanwhile is skipped.
    const receipts = context.records(ReciboSchema);
    const receipt = receipts.find(recordId);
    if (receipt)
      receipts.update(recordId, {
        ...receipt,
        assinatura: {
          envelopeId: id,
          ...(completedAt && { codigoVerificacao: verificationCode, concluidoEm: completedAt }),
        },
      });
  } else if (module === "ORIGIN_MODULE_DAILY_REPORT") {
    // Sending leaves the report untouched, so it holds no link to its envelope; isBeingSigned
    // looks such records up by their id instead.
    const reports = context.records(RdoSchema);
    const report = reports.find(recordId);
    if (report && completedAt) reports.update(recordId, { ...shower(context)(report), status: "RDO_STATUS_ASSINADO" });
  } else if (module === "ORIGIN_MODULE_LEGAL_DOCUMENT") {
    // The envelope id is written on sending and again on completion, but status, code and date
    // change only on completion.
    const documents = context.records(LegalDocumentSchema);
    const document = documents.find(recordId);
    if (document)
      documents.update(recordId, {
        ...document,
        envelopeId: id,
        ...(completedAt && { status: "DOCUMENT_STATUS_SIGNED" as const, verificationCode, signedAt: completedAt }),
      });
    // A termination takes effect when all have signed it, not when it is sent. It then closes the
    // document that it names, and only if that one is itself signed; a draft or cancelled one
    // stays as it is.
    const ended =
      completedAt && document?.kind === "DOCUMENT_KIND_TERMINATION" && documents.find(document.terminatesId ?? "");
    if (ended && ended.status === "DOCUMENT_STATUS_SIGNED")
      documents.update(ended.id!, {
        ...ended,
        status: "DOCUMENT_STATUS_TERMINATED",
        statusReason: `Distrato nº ${document.number}`,
      });
  } else
    changeOrder(
      context,
      recordId,
      (order) => {
        // Both moments use the same event type, so only the text tells sending from completion.
        const told = withEvent(
          context,
          order,
          "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER",
          completedAt ? `Assinado por todos: ${title}, código ${verificationCode}` : "Enviado para assinatura",
        );
        // Names everyone on the envelope, witnesses included. They go to signedQuote only on
        // completion; after sending, the order gains nothing but the event.
        const names = signers.map(({ name }) => name).join(", ");
        return completedAt ? signedQuote(context, told, names, completedAt) : told;
      },
      { right: null },
    );
}
