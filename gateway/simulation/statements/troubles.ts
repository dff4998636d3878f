/** Money that belongs to something known, though no debt of its amount is open: it comes twice, goes back, or for goods that went back. */
import type { CaixaJson } from "#schema/caixa/caixa_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { isBusinessDay } from "../../../src/core/brazil/holidays.ts";
import { today } from "../../../src/core/money/days.ts";
import { addDays, toBusinessDay, type Day } from "../../../src/core/money/dueDates.ts";
import { reais } from "../paper.ts";
import { billsOf, purchases } from "../purchases.ts";
import { buy, sendBack } from "../purchases.steps.ts";
import { cents } from "../sales.ts";
import { ACQUIRER, type Company, type Receivable } from "./company.ts";
import { drawPerson, plain, type Named } from "./names.ts";

/** What the company owes a customer who has paid too much. */
export const creditOf = (name: string): string => `credit of ${name}`;

const soon = ({ choice }: Company, most = 6): Day =>
  toBusinessDay(addDays(today(), choice.number(1, most)), isBusinessDay);

/** He has forgotten that he had paid, or somebody of his family did not know it. */
export function payOnceMore(company: Company, who: Named, amount: number): void {
  company.plan(soon(company), async () => {
    // Otherwise it pays what he owes next.
    if ((await company.debtsOf(who)).length) return;
    const surname = who.name.split(" ").at(-1)!;
    const payer = company.choice.one([who, who, drawPerson(company.choice, surname), drawPerson(company.choice)]);
    company.tell({
      ...{ text: company.sent(amount, payer), cents: amount, who, words: [who.name], must: "crédito" },
      kind: `paid twice${payer === who ? "" : payer.name.endsWith(surname) ? ", by a relative" : ", by somebody else"}`,
      is: [creditOf(who.name)],
      story: `${payer.name} sends ${reais(amount)} once more, which ${who.name} had paid already`,
    });
  });
}

/** He has sent it, and then somebody pays it in cash at the shop. */
export async function payInCashToo(company: Company, { id = "", divida = 0 }: ContasJson, who: Named): Promise<void> {
  const amount = cents(divida);
  await company.enterPayment(id, "rec", divida, "cash");
  company.cash += amount;
  company.tell({
    ...{ text: company.sent(amount, who), cents: amount, who, words: [who.name], must: "crédito" },
    kind: "paid in cash as well",
    is: [creditOf(who.name)],
    story: `${who.name} sends ${reais(amount)} for his debt, and his wife pays it in cash at the shop`,
  });
}

/** What was paid in cash goes back by Pix, since the till has too little, or the customer is far away. */
export async function cashGoesBackByPix(company: Company, sale: string, amount: number, who: Named): Promise<void> {
  const [till] = await company.town.list<CaixaJson>("/caixas/list", { nome: "VENDAS" });
  company.plan(soon(company, 3), async () => {
    await company.call(`/pedidos/${sale}/cancel`, { reason: "Cliente desistiu" });
    company.tell({
      ...{ text: company.sent(-amount, who), cents: -amount, who, words: [who.name] },
      ...{ kind: "cash given back by Pix", is: [till!.id!] },
      story: `${who.name} had paid ${reais(amount)} in cash, has cancelled, and gets it back by Pix`,
    });
  });
}

/** Goods that were paid by card come back: the acquirer pays nothing for them, or takes it back. */
export function cardSaleComesBack(company: Company, sale: string, of: readonly Receivable[]): void {
  const { choice } = company;
  const isWithoutFee = company.isOneIn(2);
  const comeBack = async (): Promise<void> => {
    const open = await Promise.all(of.map(({ id }) => company.owed(id)));
    const waiting = of.filter((one) => company.receivables.includes(one));
    // Ana has not read yet what has come for it; or only a part has.
    if (open.filter(Boolean).length !== waiting.length || (waiting.length && waiting.length < of.length))
      return company.plan(soon(company), comeBack);
    const itens = [{ vendaItemId: "l", quantidade: 1 }];
    const { devolucao } = await company.call<{ devolucao: DevolucaoJson }>("/devolucao/gera-from-pedido", {
      pedidoId: sale,
      itens,
    });
    await company.call(`/devolucao/${devolucao.id}/finaliza`, { devolverComoPagou: true });
    company.receivables = company.receivables.filter((one) => !of.includes(one));
    if (waiting.length) return;
    const sold = of.reduce((sum, one) => sum + one.cents, 0);
    const back = isWithoutFee ? sold - Math.round((sold * (of[0]!.way === "debit" ? 1.4 : 3.2)) / 100) : sold;
    company.plan(soon(company), async () =>
      company.tell({
        text: `${plain(ACQUIRER, 12)} ${choice.one(["CANCELAMENTO", "ESTORNO VENDA", "DEBITO"])}`,
        ...{ cents: -back, kind: "card sale that came back", words: [ACQUIRER, "Devolução"] },
        is: await company.entered(devolucao.id!),
        story: `the acquirer takes back ${reais(back)} for goods sold by card at ${reais(sold)}`,
      }),
    );
  };
  company.plan(toBusinessDay(addDays(today(), choice.number(2, 25)), isBusinessDay), comeBack);
}

const FACTORY = "Fábrica";

/** Goods with the supplier's note and his bills. Some go back: he lowers his bills, or wants them whole and sends the price. */
export async function buyGoods(company: Company): Promise<void> {
  const { town, choice } = company;
  if (!company.names.includes(FACTORY)) company.names.push(FACTORY);
  const known = new Set((await billsOf(town)).map(({ id }) => id));
  await buy.take({ product: "vestido", boxes: choice.number(4, 12), each: 1, price: 9900, freight: 0 }, town);
  const purchase = purchases(town).at(-1)!;
  const bills = (await billsOf(town)).filter(({ id }) => !known.has(id));
  const who: Named = { name: bills[0]!.pessoaNome!, document: "87654321000198" };
  company.ids.set(who, bills[0]!.pessoaId!);
  const owed = new Map(bills.map(({ id = "", divida }) => [id, cents(divida)]));
  for (const { id = "", vencimento = "" } of bills)
    company.plan(toBusinessDay(vencimento.slice(0, 10), isBusinessDay), async () => {
      if (owed.get(id)) await company.payBill(id, who, "supplier's bill", owed.get(id)!);
    });
  if (!company.isOneIn(2)) return;
  company.plan(soon(company), async () => {
    const boxes = choice.number(1, 3);
    await sendBack.take({ purchase, boxes }, town);
    const now = await billsOf(town);
    const lowered = bills.filter(({ id = "" }) => cents(now.find((one) => one.id === id)?.divida) !== owed.get(id));
    if (company.isOneIn(2)) {
      for (const { id = "" } of lowered) owed.set(id, cents(now.find((one) => one.id === id)?.divida));
      return;
    }
    company.tell({
      ...{ text: company.sent(boxes * 9900, who), cents: boxes * 9900, words: [who.name] },
      ...{ kind: "supplier's price of goods that went back", is: lowered.map(({ id }) => id!) },
      story: `${who.name} sends ${reais(boxes * 9900)} for goods that went back, and wants his bills paid whole`,
    });
  });
}
