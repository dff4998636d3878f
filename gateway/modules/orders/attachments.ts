/** Attachments of billing messages: the documents as PDFs, and the boletos for paying them. */
import { BoletoService } from "#schema/boleto/boleto_pb.js";
import type { BillingPlanJson } from "#schema/billingplan/billingplan_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import type { MailFile } from "../../core/outbox.ts";
import { callRule } from "../../core/rules.ts";
import { boletoFile } from "../billing/shared/slips.ts";
import { makeReportFile } from "../reports/shared/files.ts";

/**
 * The name serves as both the report's description and the file's name. Missing or empty data
 * becomes an empty object, since JSON.parse would throw on an empty string.
 */
const fileOf = (context: Context, { template = "", data = "" }: ResponseJson, name: string): Promise<MailFile> =>
  makeReportFile(context, {
    report: { template, descricao: name },
    data: JSON.parse(data || "{}"),
    format: "REPORT_FORMAT_PDF",
    name,
  });

export interface Attached {
  files: MailFile[];
  /** Attachments that could not be made; the message is sent without them. */
  problems: string[];
}

/** `areTitles`: the ids name receivables, which alone have boletos. A title without one gets it, and keeps it for later charges. */
export async function attachmentsOf(
  context: Context,
  { anexos = [], anexarBoleto }: BillingPlanJson,
  ids: string[],
  areTitles: boolean,
): Promise<Attached> {
  const result: Attached = { files: [], problems: [] };
  // Runs one maker at a time, so that a Refusal costs only that attachment and becomes a line in
  // `problems`. Other errors are thrown on and end the whole call. A maker that returns undefined
  // adds neither a file nor a problem.
  const add = async (make: () => Promise<MailFile | undefined>): Promise<void> => {
    try {
      const file = await make();
      if (file) result.files.push(file);
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      result.problems.push(`sem o anexo: ${failure.message}`);
    }
  };
  for (const name of anexos) {
    await add(async () => {
      // All ids go into one request, so two names and five ids give two files, not ten.
      // `areTitles` must fit the ids, because it decides which service looks them up.
      const { response = {} } = areTitles
        ? await callRule(ContasService.method.duplicata, { ids, tipoRelatorio: name }, context)
        : await callRule(PedidoService.method.printPedido, { ids, modelo: name }, context);
      return fileOf(context, response, name);
    });
  }
  if (anexarBoleto && areTitles) {
    await add(async () => {
      const { boletoList = [], problemas = [] } = await callRule(
        BoletoService.method.gerar,
        { contaIds: ids },
        context,
      );
      // Problems and a file can come from the same call: if one of three titles is refused, its
      // problem is noted and the boletos that were returned are still attached.
      result.problems.push(...problemas.map((problem) => `sem o boleto: ${problem}`));
      if (!boletoList.length) return undefined;
      return boletoFile(context, boletoList);
    });
  }
  return result;
}
