/** Credit letters that were paid for: bought at their price, or issued as change. */
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { Context } from "../../../core/context.ts";
import { usualPlaces } from "../../cash/shared/usualPlaces.ts";
import { toCents } from "../../../../src/core/money/money.ts";
import { newId } from "../../../core/records.ts";
import { cancelLetter, findLetter, issueLetter, raiseLetter, returnToLetter, spendLetter } from "./creditLetters.ts";
import { bookPayment, makeTitles, takeBackTitles, titles, type Payment } from "./titles.ts";

/** The origin of the title with the letter's price. */
export const SOLD = "CARTA_CREDITO";

/** Issues a letter, and answers it with the title that its money pays. */
function withPrice(context: Context, letter: CartaCreditoJson): { issued: CartaCreditoJson; title: ContasJson } {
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
  return { issued, title: title! };
}

/** Where letters come from whose money the bank's statement has found to be too much. */
export const FOUND = "EXTRATO";

/** Where letters come from for money that nobody had owed: the statement has found it, or a boleto was paid that had been paid otherwise. */
export const TOO_MUCH = [FOUND, "BOLETO"];

/** Issues a letter for money that the bank's statement has brought; answers the id of the title that it pays. */
export const priceOfFound = (context: Context, letter: CartaCreditoJson): string =>
  withPrice(context, { ...letter, origem: FOUND, origemId: newId() }).title.id!;

/** The letter of such a title. */
function foundLetter(context: Context, { origem, origemId = "" }: ContasJson = {}): CartaCreditoJson | undefined {
  const letter = origem === SOLD ? context.records(CartaCreditoSchema).find(origemId) : undefined;
  return letter?.origem === FOUND ? letter : undefined;
}

/** Whether this is the title of such a letter, of which its holder has used nothing yet. */
export function isUnusedFound(context: Context, titleId: string): boolean {
  const letter = foundLetter(context, titles(context).find(titleId));
  return letter?.situacao === "ABERTA" && letter.saldo === letter.valor;
}

/** Takes such a letter back, since its money was somebody else's. The price of any other stays owed. */
export function takeBackFound(context: Context, titleId: string, reason: string): void {
  const letter = foundLetter(context, titles(context).get(titleId));
  if (!letter) return;
  cancelLetter(context, letter.id!);
  takeBackTitles(context, { origem: SOLD, origemId: letter.id! }, reason);
}

/** Sells a letter. Its price is the customer's money until he buys something with it. */
export function sellLetter(context: Context, letter: CartaCreditoJson, payment: Payment): CartaCreditoJson {
  return context.transaction(() => {
    const { issued, title } = withPrice(context, letter);
    if (title.situacao === "PENDENTE") bookPayment(context, title.id!, payment);
    return issued;
  });
}

/** The letters whose price is among these titles. What such a letter pays was received with its price, and counts no second time. */
export const lettersBought = (titles: readonly ContasJson[]): ReadonlySet<string | undefined> =>
  new Set(titles.flatMap(({ origem, origemId }) => (origem === SOLD ? origemId : [])));

/** Owes the customer in money what is left of his letter, such as the rest of a deposit, or for returned goods. Answers the title. */
export function payRestBack(context: Context, letter: CartaCreditoJson, price?: ContasJson): ContasJson {
  const { id = "", numero, saldo, pessoa = {} } = letter;
  const { planoContaId, planoContaNome, centroCustoId, centroCustoNome } = price ?? usualPlaces(context, true);
  const [title] = makeTitles(context, { tipo: "pag", origem: SOLD, origemId: id }, [
    {
      ...{ planoContaId, planoContaNome, centroCustoId, centroCustoNome },
      key: newId(),
      descricao: `Saldo da carta de crédito nº ${numero}`,
      valor: saldo,
      pessoaId: pessoa.id,
      pessoaNome: pessoa.nome,
      pessoaCpfCnpj: pessoa.cpfCnpj,
    },
  ]);
  spendLetter(context, { reference: id, amount: toCents(saldo), key: title!.id });
  return title!;
}

/** What was to be paid back stays the customer's credit after all. */
export function keepRest(context: Context, { id = "", origem, tipo, origemId = "", valor }: ContasJson): void {
  if (origem !== SOLD || tipo !== "pag") return;
  const isUse = findLetter(context, origemId)?.historico?.some((use) => use.id === id);
  if (isUse) returnToLetter(context, origemId, id);
  // Earlier versions made the letter smaller instead.
  else raiseLetter(context, origemId, toCents(valor));
}
