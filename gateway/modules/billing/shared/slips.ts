/** Prints boletos, and sends them to the payer. */
import type { BoletoJson } from "#schema/boleto/boleto_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import type { Context } from "../../../core/context.ts";
import type { MailFile } from "../../../core/outbox.ts";
import { makeReportFile, reportAnswer } from "../../reports/shared/files.ts";
import { reportOrg } from "../../reports/shared/sources.ts";

const percent = (value: number) => `${value.toLocaleString("pt-BR")}%`;

function slip(context: Context, boleto: BoletoJson) {
  const { name, cpfCnpj } = reportOrg(context);
  const { valor, multaPercentual = 0, jurosMesPercentual = 0, carteiraId = "" } = boleto;
  const late = [
    multaPercentual &&
      `multa de ${percent(multaPercentual)} (${formataDinheiro((Number(valor) * multaPercentual) / 100)})`,
    jurosMesPercentual && `juros de ${percent(jurosMesPercentual)} ao mês`,
  ].filter(Boolean);
  return {
    ...boleto,
    empresa: name,
    empresaCnpj: cpfCnpj,
    instrucoes: late.length ? `Após o vencimento: ${late.join(" e ")}.` : "",
    instrucoesCarteira: context.records(CarteiraSchema).find(carteiraId)?.instrucoes ?? "",
  };
}

/** The printed form of some boletos, with its data. */
export const printBoletos = (context: Context, boletos: readonly BoletoJson[]): Promise<ResponseJson> =>
  reportAnswer(context, {
    modulo: "boleto_impressao",
    data: { boletos: boletos.map((boleto) => slip(context, boleto)) },
  });

export async function boletoFile(context: Context, boletos: readonly BoletoJson[]): Promise<MailFile> {
  const { template = "", data = "" } = await printBoletos(context, boletos);
  return makeReportFile(context, {
    report: { template, descricao: "Boleto" },
    data: JSON.parse(data || "{}"),
    format: "REPORT_FORMAT_PDF",
    name: "Boleto",
  });
}
