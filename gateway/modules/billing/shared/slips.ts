/** Prints boletos, and sends them to the payer. */
import type { BoletoJson } from "#schema/boleto/boleto_pb.js";
import { CarteiraSchema } from "#schema/carteira/carteira_pb.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import type { MailFile } from "../../../core/outbox.ts";
import { makeReportFile, reportAnswer } from "../../reports/shared/files.ts";
import { reportOrg } from "../../reports/shared/sources.ts";

const percent = (value: number) => `${value.toLocaleString("pt-BR")}%`;

/** What is to be paid until when, if something is let off for early payment. */
export const discountText = ({ valor, descontoValor, descontoAte }: BoletoJson): string =>
  descontoValor
    ? `Até ${dayText(dayOf(descontoAte!))}, com desconto: ${formataDinheiro(fromCents(toCents(valor) - toCents(descontoValor)))}.`
    : "";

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
    instrucoes: [discountText(boleto), late.length && `Após o vencimento: ${late.join(" e ")}.`]
      .filter(Boolean)
      .join(" "),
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
