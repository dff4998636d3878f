/** Credit letters that were paid for: bought at their price, or issued as change. */
import type { CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { Context } from "../../../core/context.ts";
import { issueLetter } from "./creditLetters.ts";
import { bookPayment, makeTitles, type Payment } from "./titles.ts";

/** The origin of the title with the letter's price. */
export const SOLD = "CARTA_CREDITO";

/** Sells a letter. Its price is the customer's money until he buys something with it. */
export function sellLetter(context: Context, letter: CartaCreditoJson, payment: Payment): CartaCreditoJson {
  return context.transaction(() => {
    const issued = issueLetter(context, letter);
    const { id = "", numero, valor, pessoa = {} } = issued;
    const [title] = makeTitles(context, { tipo: "rec", origem: SOLD, origemId: id }, [
      {
        key: "venda",
        descricao: `Carta de crédito nº ${numero}`,
        valor,
        pessoaId: pessoa.id,
        pessoaNome: pessoa.nome,
        pessoaCpfCnpj: pessoa.cpfCnpj,
      },
    ]);
    if (title!.situacao === "PENDENTE") bookPayment(context, title!.id!, payment);
    return issued;
  });
}
