/** Boletos for sales on credit: the bank hears of them in files, takes the money, and answers in files. */
import type { BoletoJson, RemessaJson } from "#schema/boleto/boleto_pb.js";
import type { CarteiraJson } from "#schema/carteira/carteira_pb.js";
import { readReturn } from "../modules/billing/bankFiles.ts";
import { matchLines } from "./bank.ts";
import { readStatement } from "./bank.steps.ts";
import { reais, type Deal } from "./paper.ts";
import { cents, openTitles, paidTwice, saleText } from "./sales.ts";
import { NotNow, step } from "./story.ts";
import { perTown, type Payment, type Sale, type Town } from "./town.ts";

/**
 * A boleto that a customer can still take to the bank. `number` finds its line in the bank's
 * files, and `asked` is its amount in cents when it was noted.
 */
interface Slip extends Deal {
  sale: Sale;
  number: string;
  asked: number;
}
/**
 * Filled by `makeBoleto` and emptied by `payAtBank`, which takes a slip out at its first try.
 */
const slips = perTown((): Slip[] => []);
/** What the bank was told, as it keeps it. */
const files = perTown((): string[] => []);

const wallet = perTown((town) =>
  town.call<{ carteira: CarteiraJson }>("Ana", "POST", "/carteiras", {
    carteira: {
      ...{ nome: "Principal", banco: "341", agencia: "1234", conta: "56789", numero: "109" },
      contaCaixaId: "bank",
    },
  }),
);

/** Tells the bank which boletos are new, and which nobody has to pay any more. */
async function tellBank(town: Town): Promise<void> {
  // The file is kept before it goes to the bank, because `payAtBank` sends the kept files again to
  // learn what was paid.
  await town.tries(
    town.call<{ remessa: RemessaJson }>("Ana", "POST", "/boletos/remessas").then(async ({ remessa }) => {
      files(town).push(remessa.conteudo!);
      await town.call("stranger", "POST", "/public/banco/remessa", { conteudo: remessa.conteudo });
    }),
  );
}

export const makeBoleto = step<{ payment: Payment; isDoneTwice: boolean }>({
  weight: 4,
  // Only sales on credit for which the customer still owes something on paper can get a boleto.
  draw: (choice, town) => ({
    payment: choice.one(
      [...town.payments].filter(({ sale, way }) => way === "credit" && town.paper.owes(sale.customer, sale) > 0),
    ),
    isDoneTwice: choice.one([false, true]),
  }),
  says: ({ payment: { sale }, isDoneTwice }, town) =>
    `Ana makes the boleto for the first part of ${saleText(town, sale)}${isDoneTwice ? ", twice" : ""}, and tells the bank.`,
  take: async ({ payment: { id, sale }, isDoneTwice }, town) => {
    const { carteira } = await wallet(town);
    // The title of the first part is found by the payment's id with "-1" behind it. If it is no
    // longer open, the step stops before any boleto is asked for.
    const [title] = await openTitles(town, { tipo: "rec", origemId: `${id}-1` });
    if (!title) throw new NotNow();
    for (let times = isDoneTwice ? 2 : 1; times; times--) {
      const { boletoList = [] } = await town.call<{ boletoList?: BoletoJson[] }>("Ana", "POST", "/boletos/gerar", {
        carteiraId: carteira.id,
        contaIds: [title.id],
      });
      // The second round may bring a boleto that is noted already. Its id is looked up first, so
      // that one boleto never becomes two slips that could both be paid.
      for (const { id = "", nossoNumero = "", valor } of boletoList)
        if (!slips(town).some((slip) => slip.id === id))
          slips(town).push({ id, sale, number: nossoNumero, asked: cents(valor) });
    }
    await tellBank(town);
  },
});

/** The bank takes what the boleto says, as long as nobody has ended it there. Its statement names that money as well. */
export const payAtBank = step<{ slip: Slip; isToldFirst: boolean; isReadTwice: boolean; isOnStatement: boolean }>({
  hasHappened: true,
  weight: 6,
  draw: (choice, town) => ({
    slip: choice.one(slips(town)),
    isToldFirst: choice.one([false, true]),
    isReadTwice: choice.one([false, true]),
    isOnStatement: choice.one([false, true]),
  }),
  says: ({ slip: { sale, asked }, isToldFirst, isReadTwice, isOnStatement }, town) =>
    `${isToldFirst ? "Ana tells the bank what has changed. " : ""}${sale.customer} goes to the bank with the boleto of ${reais(asked)} for ${saleText(town, sale)}, and Ana reads ${isOnStatement ? "the bank's statement, and then " : ""}its file about boletos${isReadTwice ? " twice" : ""}.`,
  take: async ({ slip, isToldFirst, isReadTwice, isOnStatement }, town) => {
    // This has to come before the payment: what the bank hears now can decide whether it still
    // takes money for this slip.
    if (isToldFirst) await tellBank(town);
    // The slip goes whether or not the bank takes the money, so nobody comes with it a second
    // time.
    slips(town).splice(slips(town).indexOf(slip), 1);
    // The kept files are sent again, oldest first, with the number that is being paid, until one
    // answer has a paid line for it. Answers without such a line are read by Ana as well.
    for (const file of files(town)) {
      const request = { conteudo: file, pagos: [slip.number] };
      const { conteudo } = await town.call<{ conteudo: string }>("stranger", "POST", "/public/banco/remessa", request);
      // Compared as numbers, so that zeros in front make no difference: "00123" and "123" are the
      // same boleto.
      const line = readReturn(conteudo)!.lines.find(
        ({ nossoNumero, paid }) => paid && Number(nossoNumero) === Number(slip.number),
      );
      // The order matters: the money is on paper before the statement is read, the statement comes
      // before the file about boletos, and the lines are matched only when both have been read.
      if (line) {
        town.paper.pay(slip.sale.customer, "bank", line.paid, "bank", slip.sale);
        if (isOnStatement) await readStatement.take({}, town);
      }
      // On paper the money was entered once, so a second reading of the same file must not count
      // it again.
      for (let times = isReadTwice ? 2 : 1; times; times--)
        await town.call("Ana", "POST", "/boletos/retorno", { nome: "banco.ret", conteudo });
      if (!line) continue;
      if (isOnStatement) await matchLines(town);
      // What he had paid otherwise before becomes a letter, which stands beside other parts of the debt.
      paidTwice(town).add(slip.sale.customer);
      return town.tell(`The bank takes ${reais(line.paid)}.`);
    }
    // Reached only if no kept file brought a paid line; nothing was entered on paper then.
    town.tell("The bank takes nothing for it any more.");
  },
});
