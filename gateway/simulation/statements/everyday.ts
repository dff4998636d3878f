/** What passes through the account of every small company, though nothing in its books has just that amount, or it is for nothing there. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { isBusinessDay } from "../../../src/core/brazil/holidays.ts";
import { today } from "../../../src/core/money/days.ts";
import { addDays, toBusinessDay, type Day } from "../../../src/core/money/dueDates.ts";
import { newId } from "../../core/records.ts";
import { reais } from "../paper.ts";
import type { Choice } from "../story.ts";
import type { Company } from "./company.ts";
import { drawCompany, drawPerson, type Named } from "./names.ts";
import { creditOf } from "./troubles.ts";

/** How the company itself is called. */
export const OWN: Named = { name: "Ateliê Horizonte Comércio", document: "12345678000195" };

type Event = (company: Company, choice: Choice) => Promise<void>;

const after = (days: number): Day => toBusinessDay(addDays(today(), days), isBusinessDay);
const isNamed = (text: string, { name }: Named) => text.toLowerCase().includes(name.split(" ")[0]!.toLowerCase());

/** A sale of the counter to nobody in particular; answers what of it stands in the bank's account, or the sale. */
async function sellTo(company: Company, way: string, amount: number, who?: Named) {
  const pessoa = who && { id: (await company.personOf(who)).pessoaId, nome: who.name };
  const servicos = [{ servicoId: "session", quantidade: 1, valorUnitario: amount / 100 }];
  const { pedido } = await company.call<{ pedido: PedidoJson }>("/pedidos", {
    pedido: { tipo: "ped", pessoa, servicos },
  });
  const id = pedido.id!;
  const payments = [{ id: newId(), formaPagamentoId: company.methods.get(way) ?? way, valorPago: amount / 100 }];
  await company.call(`/pedidos/${id}/payments`, { payments });
  const found = await company.town.list<MovimentoCaixaJson>("/movimento-caixa/list", { caixa: "bank", sourceId: id });
  return { is: found.map((one) => one.id!), words: found.map(({ descricao = "" }) => descricao) };
}

/** The company pays a bill, perhaps otherwise than it was entered. */
function payBill(company: Company, id: string, who: Named, kind: string, amount: number, text?: string): void {
  company.tell({
    ...{ text: text ?? company.sent(-amount, who), cents: -amount, is: [id], who, words: [who.name], kind },
    story: `${reais(amount)} are paid to ${who.name} (${kind})`,
  });
}

/** A new customer's debt. */
async function debtOf(company: Company, choice: Choice, amount: number, days: number) {
  const who = company.named(drawPerson(choice));
  return { who, id: await company.owe("rec", who, "Serviço prestado", amount, after(days)), amount };
}

/** She has 100.00 in her app for 87.00, and gets the change in cash. */
const changeInCash: Event = async (company, choice) => {
  const amount = choice.number(21, 189) * 100 + choice.one([0, 50, 90]);
  const sent = Math.ceil(amount / 5000) * 5000;
  if (sent === amount) return;
  const payer = drawPerson(choice);
  company.tell({
    ...{ text: company.sent(sent, payer), cents: sent, kind: "Pix with change in cash" },
    ...(await sellTo(company, "pix", amount)),
    story: `${payer.name} sends ${reais(sent)} for a sale of ${reais(amount)}, and gets the change in cash`,
  });
};

/** She types the amount in her app, and leaves out the cents or mistakes a digit. */
const typedInApp: Event = async (company, choice) => {
  const amount = choice.number(21, 189) * 100 + choice.one([50, 90]);
  const sent = choice.one([amount - (amount % 100), amount + 100, amount + 900]);
  const payer = drawPerson(choice);
  company.tell({
    ...{ text: company.sent(sent, payer), cents: sent, kind: "Pix of a slightly other amount" },
    ...(await sellTo(company, "pix", amount)),
    story: `${payer.name} sends ${reais(sent)} for a sale of ${reais(amount)}, which nobody notices`,
  });
};

/** A customer's cheque is paid in, and has no funds. */
const bouncedCheque: Event = async (company, choice) => {
  const { who, id, amount } = await debtOf(company, choice, choice.number(200, 900) * 100 + 35, 3);
  company.plan(after(3), async () => {
    company.tell({
      ...{ text: "DEPOSITO CHEQUE", cents: amount, is: [id], who, words: [who.name], kind: "cheque" },
      story: `${who.name} has paid his debt of ${reais(amount)} by a cheque`,
    });
    company.plan(after(choice.number(2, 12)), async () =>
      company.tell({
        ...{ text: "CHEQUE DEVOLVIDO MOTIVO 11", cents: -amount, is: [id], words: [who.name], kind: "bounced cheque" },
        story: `The cheque of ${who.name} for ${reais(amount)} has no funds`,
      }),
    );
  });
};

/** Money goes to a wrong key, comes back, and is sent anew. */
const wrongKey: Event = async (company, choice) => {
  const [who, stranger] = [company.named(drawCompany(choice)), drawPerson(choice)];
  const amount = choice.number(15_000, 140_000);
  const id = await company.owe("pag", who, `NF ${choice.number(1000, 9999)}`, amount, after(4));
  company.plan(after(4), async () => {
    company.tell({
      ...{ text: company.sent(-amount, stranger), cents: -amount, is: [], words: [], kind: "Pix to a wrong key" },
      mayBe: "foram e voltaram",
      story: `${reais(amount)} for ${who.name} go to ${stranger.name} by mistake`,
    });
    const back = choice.one([0, 1, 3]);
    company.plan(after(back), async () => {
      const text = choice.one([company.sent(amount, stranger), `DEVOLUCAO PIX ${stranger.name.toUpperCase()}`]);
      company.tell({
        ...{ text, cents: amount, is: [], words: ["volta"], must: "volt", kind: "Pix back from a wrong key" },
        story: `${stranger.name} sends the ${reais(amount)} back`,
      });
      payBill(company, id, who, "bill after a wrong key", amount);
    });
  });
};

/** The company has an account at another bank, and that is called as its owner. */
const toItself: Event = async (company, choice) => {
  const amount = choice.number(5, 40) * 10_000 * choice.one([1, -1]);
  const text = company.sent(amount, OWN);
  if (!isNamed(text, OWN)) return;
  company.tell({
    ...{ text, cents: amount, is: [company.savings], words: ["Poupança"], kind: "transfer to itself" },
    story: `${reais(amount)} between the accounts of the company, in its own name`,
  });
};

/** What was taken out of the drawer on some evenings is paid in at once. */
const severalDaysCash: Event = async (company, choice) => {
  const days = choice.number(2, 3);
  let sum = 0;
  for (let day = 0; day < days; day++)
    company.plan(after(day + 1), async () => {
      const amount = choice.number(2, 12) * 5000;
      await sellTo(company, "cash", amount);
      await company.call("/fechamento-caixa/sangria", { valor: amount / 100, motivo: "Depósito no banco" });
      sum += amount;
    });
  company.plan(after(days + 1), async () =>
    company.tell({
      ...{ text: "DEPOSITO EM DINHEIRO", cents: sum, is: [], words: ["saíram do caixa"], must: "saíram do caixa" },
      kind: "cash of several days paid in",
      story: `${reais(sum)} are paid in, which were taken out of the drawer on ${days} days`,
    }),
  );
};

/** Ana pays a bill by Pix, and its boleto as well. Its supplier gives that back, if he is told. */
const paidTwice: Event = async (company, choice) => {
  const who = company.named(drawCompany(choice));
  const amount = choice.number(15_000, 140_000);
  const id = await company.owe("pag", who, `NF ${choice.number(1000, 9999)}`, amount, after(3));
  company.plan(after(3), async () => payBill(company, id, who, "bill", amount));
  company.plan(after(choice.number(5, 9)), async () => {
    company.tell({
      ...{ text: company.sent(-amount, who), cents: -amount, is: [], words: [who.name], must: "já" },
      kind: "bill paid twice",
      story: `${reais(amount)} are paid to ${who.name} once more`,
    });
    company.plan(after(choice.number(2, 6)), async () =>
      company.tell({
        ...{
          text: company.sent(amount, who),
          cents: amount,
          is: [],
          words: [who.name],
          must: "volt",
          mayBe: "Pago duas vezes",
        },
        kind: "second payment that comes back",
        story: `${who.name} sends back ${reais(amount)}, which he had got twice`,
      }),
    );
  });
};

/** Two fifths of the wage on the 20th, and the rest on its day. */
const wageInParts: Event = async (company, choice) => {
  const who = company.named(drawPerson(choice));
  const wage = choice.one([162_000, 185_000, 210_050]);
  const id = await company.owe("pag", who, "Salário", wage, after(15));
  const first = (wage * 2) / 5;
  for (const [days, amount, kind] of [
    [1, first, "advance of a wage"],
    [15, wage - first, "rest of a wage"],
  ] as const)
    company.plan(after(days), async () =>
      company.tell({
        ...{ text: company.sent(-amount, who), cents: -amount, is: [id], who, words: [who.name, "Salário"], kind },
        story: `${who.name} gets ${reais(amount)} of the wage of ${reais(wage)}`,
      }),
    );
};

/** A company keeps the tax that it has to pay for its supplier. */
const lessTax: Event = async (company, choice) => {
  const { who, id, amount } = await debtOf(company, choice, choice.number(80, 500) * 1000, 5);
  const kept = Math.round((amount * choice.one([2, 3, 5, 4.65, 11])) / 100);
  company.plan(after(5), async () =>
    company.tell({
      ...{ text: company.sent(amount - kept, who), cents: amount - kept, is: [id], who, words: [who.name] },
      kind: "debt less a tax",
      story: `${who.name} pays his debt of ${reais(amount)} less ${reais(kept)} of taxes`,
    }),
  );
};

/** He rounds up what he owes. */
const roundedUp: Event = async (company, choice) => {
  const { who, id, amount } = await debtOf(company, choice, choice.number(40, 500) * 100 + choice.one([50, 90, 35]), 5);
  const sent = Math.ceil(amount / 100) * 100;
  company.plan(after(5), async () =>
    company.tell({
      ...{ text: company.sent(sent, who), cents: sent, is: [id, creditOf(who.name)], who, words: [who.name] },
      kind: "debt rounded up",
      story: `${who.name} sends ${reais(sent)} for his debt of ${reais(amount)}`,
    }),
  );
};

/** An old tax debt: each instalment costs a little more than the one before. */
const taxInParts: Event = async (company, choice) => {
  const who = company.named({ ...drawCompany(choice), name: "Procuradoria da Fazenda" });
  const amount = choice.number(18_000, 90_000);
  const id = await company.owe("pag", who, "Parcelamento DAS 4/60", amount, after(6));
  const really = Math.round(amount * (1 + choice.number(5, 60) / 1000));
  company.plan(after(6), async () =>
    payBill(
      company,
      id,
      who,
      "instalment of a tax",
      really,
      choice.one(["PAGTO DAS PARCELAMENTO", "PAGTO ARRECADACAO"]),
    ),
  );
};

/** The rent with its condominium and the town's tax. */
const rentWithMore: Event = async (company, choice) => {
  const who = company.named(drawPerson(choice));
  const rent = choice.number(12, 40) * 10_000;
  const id = await company.owe("pag", who, "Aluguel do depósito", rent, after(5));
  const more = choice.number(40, 320) * 100 + 17;
  company.plan(after(5), async () => payBill(company, id, who, "rent with more", rent + more));
};

/** The bank takes a fee, and gives it back. */
const feeGivenBack: Event = async (company, choice) => {
  const fee = choice.one([3990, 8900, 1250]);
  const story = `The bank takes ${reais(fee)}, and gives it back`;
  company.tell({
    text: "TARIFA AVULSA",
    cents: -fee,
    is: [],
    words: [],
    mayBe: "foram e voltaram",
    kind: "fee",
    story,
  });
  company.plan(after(choice.number(1, 9)), async () =>
    company.tell({
      ...{ text: "ESTORNO TARIFA AVULSA", cents: fee, is: [], words: ["volta"], must: "volta", story },
      kind: "fee given back",
    }),
  );
};

/** What somebody of the company has paid for it out of his own pocket. */
const reimbursed: Event = async (company, choice) => {
  const open = await company.town.list<ContasJson>("/contas/list", { tipo: "pag", situacao: "PENDENTE" });
  const wages = open.filter(({ descricao }) => descricao === "Salário");
  if (!wages.length) return;
  const { pessoaNome: name = "" } = choice.one(wages);
  const amount = choice.number(1800, 19_000);
  company.tell({
    ...{ text: company.sent(-amount, { name, document: "52998224725" }), cents: -amount, is: [], words: [] },
    kind: "new: reimbursement",
    story: `${name} gets back ${reais(amount)}, for which he had bought something`,
  });
};

/** Money that is no income of sales, and no customer's. */
const fromElsewhere: Event = async (company, choice) => {
  const [text, amount] = choice.one<[string, number]>([
    ["LIBERACAO CAPITAL DE GIRO", choice.number(5, 40) * 100_000],
    ["TED RECEBIDA ATLANTICA SEGUROS SINISTRO", choice.number(90_000, 900_000)],
    ["RESTITUICAO RECEITA FEDERAL", choice.number(9000, 90_000)],
    ["CASHBACK CARTAO", choice.number(300, 9000)],
  ]);
  company.tell({
    text,
    cents: amount,
    is: [],
    words: [],
    kind: "new: from elsewhere",
    story: `${text} ${reais(amount)}`,
  });
};

const events: readonly Event[] = [
  changeInCash,
  typedInApp,
  bouncedCheque,
  wrongKey,
  toItself,
  severalDaysCash,
  paidTwice,
  wageInParts,
  lessTax,
  roundedUp,
  taxInParts,
  rentWithMore,
  feeGivenBack,
  reimbursed,
  fromElsewhere,
];

/** Some days bring one of these. */
export async function somethingEveryday(company: Company, choice: Choice): Promise<void> {
  if (choice.number(1, 3) === 1) await choice.one(events)(company, choice);
}
