/** Printouts of their own documents for customers in the portal. */
import { PortalService } from "#schema/portal/portal_pb.js";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { openPortal } from "../../core/access/customers.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { ownDocument } from "../portal/shared/own.ts";
import { headOf, makeReportFile } from "../reports/shared/files.ts";
import { findReport } from "../reports/shared/store.ts";
import { copyText, printData } from "./printing.rules.ts";

/**
 * Makes the PDF for the three methods below. They fix the document type and the report module
 * themselves, so the customer's request brings nothing but an id.
 */
async function paper(context: Context, id: string | undefined, tipo: string, report: { id?: string; modulo: string }) {
  const order = ownDocument(context, id, tipo);
  const layout = findReport(context, report);
  // The report takes a list of documents, here with a single entry. copia stands after the spread,
  // so it wins over a field of that name from printData.
  const data = {
    ...headOf(context),
    data: [{ ...printData(context, order, { composition: false, images: false }), copia: copyText(context, order) }],
  };
  const file = await makeReportFile(context, {
    report: layout,
    data,
    format: "REPORT_FORMAT_PDF",
    name: documentLabel(order),
  });
  // The PDF's bytes go out as base64 text, which the receiver has to decode.
  return { file: Buffer.from(file.content).toString("base64"), fileName: file.name };
}

rule(PortalService.method.printOrder, ({ id }, context) => paper(context, id, "ped", { modulo: "pedido_impressao" }));
rule(PortalService.method.printServiceOrder, ({ id }, context) =>
  paper(context, id, "os", { modulo: "pedido_impressao" }),
);
// The portal's settings may name a layout for authorizations. Without one the id is undefined, and
// the report is looked up by its module, as for the other two.
rule(PortalService.method.printAuthorization, ({ id }, context) => {
  const { authorizationReportId } = openPortal(context.store, context.orgId);
  return paper(context, id, "TIPO_AUTHORIZATION", { id: authorizationReportId, modulo: "authorized_sales" });
});
