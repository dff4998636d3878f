/** The data of a printed receipt: who paid whom, with the amount in figures and words. */
import type { ReciboJson } from "#schema/recibo/recibo_pb.js";
import { formatDocument } from "../../../src/core/format/text.ts";
import { formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { amountInWords } from "../../../src/core/money/words.ts";
import type { Context } from "../../core/context.ts";
import { reportOrg } from "../reports/shared/sources.ts";

export function receiptData(context: Context, recibo: ReciboJson): ReciboJson & Record<string, unknown> {
  const org = reportOrg(context);
  const { pessoaNome = "", pessoaCpfCnpj = "", valor, tipo, tipoMoeda } = recibo;
  const person = pessoaCpfCnpj ? `${pessoaNome}, CPF/CNPJ ${formatDocument(pessoaCpfCnpj)}` : pessoaNome;
  const words = `${formataDinheiro(valor, tipoMoeda)} (${amountInWords(toCents(valor), tipoMoeda)})`;
  const isPaid = tipo === "p";
  const { userName, createdAt } = recibo;
  return {
    ...recibo,
    // Name and date on it may be anybody's.
    emissao: userName && createdAt ? `Emitido por ${userName} em ${dayText(dayOf(createdAt))}` : "",
    // The receiver of the money signs.
    recebidoPor: recibo.recebidoPor || (isPaid ? pessoaNome : org.name),
    texto: isPaid
      ? `Recebi de ${org.name} a importância de ${words}.`
      : `Recebemos de ${person || "—"} a importância de ${words}.`,
    assinante: isPaid ? pessoaNome : org.name,
    assinanteCpfCnpj: isPaid ? pessoaCpfCnpj : org.cpfCnpj,
  };
}
