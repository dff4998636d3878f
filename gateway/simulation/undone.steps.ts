/** What is undone at once leaves everything as it was, whatever it is. */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { dayOf } from "../../src/core/money/days.ts";
import { importLines, launchLine } from "./bank.ts";
import * as debts from "./debts.steps.ts";
import * as notes from "./notes.steps.ts";
import * as purchases from "./purchases.steps.ts";
import * as returns from "./returns.steps.ts";
import { newId } from "../core/records.ts";
import { isHisOwn, openTitles } from "./sales.ts";
import { leavesAll } from "./seen.ts";
import { NotNow, step, take, type Choice, type Step } from "./story.ts";
import * as till from "./till.steps.ts";
import { centres, customers, productIds, type Customer, type Town, type Way } from "./town.ts";
import * as workshop from "./workshop.steps.ts";

/** Does something and undoes it. Answers whether both were possible. */
type Whim = (town: Town) => Promise<boolean>;

const whim =
  <Done, Undone>(done: Step<Done>, undone: Step<Undone>, factsOf: (facts: Done, town: Town) => NoInfer<Undone>) =>
  (choice: Choice, town: Town): Whim => {
    const facts = done.draw(choice, town);
    return async () => !(await take(town, done, facts)) && !(await take(town, undone, factsOf(facts, town)));
  };

/** A step that is taken only with some facts. */
const only = <Facts>(one: Step<Facts>, isMeant: (facts: Facts) => boolean): Step<Facts> => ({
  ...one,
  draw: (choice, town) => {
    const facts = one.draw(choice, town);
    if (!isMeant(facts)) throw new NotNow();
    return facts;
  },
});
const isMoney = ({ way }: { way: Way }) => way === "cash" || way === "pix";
const lastPayment = (_: unknown, town: Town) => ({ payment: [...town.payments].at(-1)! });

/** Records that others name: how they are deleted, and found among deleted ones. */
const deletable = [
  ...productIds.map((id) => ["/produtos/{id}", "produto", id] as const),
  ...Object.values(customers).map(({ id }) => ["/pessoas/{id}", "person", id] as const),
  ...["bank", "safe"].map((id) => ["/caixas/{id}", "caixa", id] as const),
  ...["pix", "card", "credit"].map((id) => ["/payment-method/{id}", "formapagamento", id] as const),
  ...centres.map((id) => ["/centrocusto/{id}", "centrocusto", id] as const),
];

const whims = [
  whim(
    only(till.sell, ({ isDelivered }) => !isDelivered),
    till.cancelSale,
    (_, town) => ({ sale: town.sales.at(-1)!, by: "Ana" as const }),
  ),
  whim(only(till.payAtTill, isMoney), till.takeBackPayment, lastPayment),
  whim(only(till.payPart, isMoney), till.takeBackPayment, lastPayment),
  whim(notes.issueNote, notes.cancelNote, ({ sale }) => ({ sale })),
  whim(
    { ...returns.takeBack, draw: (choice, town) => ({ ...returns.takeBack.draw(choice, town), withNote: false }) },
    returns.undoReturn,
    ({ sale }) => ({ sale }),
  ),
  whim(workshop.noteWork, workshop.cancelNoteOfWork, ({ job }) => ({ job })),
  (choice: Choice, town: Town): Whim => {
    const names = Object.keys(customers) as Customer[];
    const { id: pessoaId } = customers[choice.one(names.filter((name) => town.paper.owes(name) > 0))];
    const formaPagamentoId = choice.one(["pix", "cash"]);
    return async () => {
      const [title] = (await openTitles(town, { tipo: "rec", pessoaId })).filter(isHisOwn);
      if (!title) return false;
      const id = newId();
      const pagamento = { id, formaPagamentoId, valor: title.divida };
      await town.call("Ana", "POST", "/contas/add-pagamento", { id: title.id, tipo: "rec", pagamento });
      if (formaPagamentoId === "cash") town.openTills.add("Ana");
      await town.call("Ana", "POST", "/contas/delete-pagamento", { id: title.id, pagamentoId: id });
      return true;
    };
  },
  // A line of the bank pays something that is open, or is booked as new, and then its file is given up.
  (choice: Choice, town: Town): Whim => {
    const place = choice.number(0, 5);
    const mesmoDinheiro = choice.one(["SIM", "NAO"]);
    return async () => {
      const open = (await openTitles(town, {})).filter(isHisOwn);
      if (!open.length) return false;
      const { tipo, pessoaNome, divida = 0 } = open[place % open.length]!;
      const text = `${pessoaNome} ${town.paper.money.length} ${place}`;
      const cents = Math.round(divida * 100) * (tipo === "pag" ? -1 : 1);
      await importLines(town, [{ day: dayOf(new Date()), text, cents }]);
      if (!(await town.tries(launchLine(town, text, { mesmoDinheiro })))) town.tell("It stays as it was read.");
      const [line] = await town.list<ExtratoLancamentoJson>("/conciliacao/list", { descricao: text });
      await town.call("Ana", "POST", "/conciliacao/desconciliar", { lancamentoIds: [line!.id] });
      await town.call("Ana", "POST", `/conciliacao/importacoes/${line!.importacaoId}/desfazer`);
      return true;
    };
  },
  (choice: Choice, town: Town): Whim => {
    const { customer } = debts.joinDebts.draw(choice, town);
    return async () => {
      const { id: pessoaId } = customers[customer];
      const ids = (await openTitles(town, { tipo: "rec", pessoaId })).filter(isHisOwn).map(({ id }) => id);
      if (ids.length < 2 || !(await town.tries(town.call("Ana", "POST", "/contas/mescla", { ids })))) return false;
      const joined = (await openTitles(town, { tipo: "rec", pessoaId })).find(({ id }) => !ids.includes(id));
      await town.call("Ana", "POST", "/contas/cancelar", { id: joined!.id, motivo: "Foi reunida por engano" });
      return true;
    };
  },
  // Somebody counts her till, and Ana sends the closing back.
  (choice: Choice, town: Town): Whim => {
    const by = choice.one([...town.openTills]);
    const dinheiro = town.paper.lies(`drawer ${by}`) / 100;
    const deAntes = (town.lastWaiting(by)?.found ?? 0) / 100;
    return async () => {
      const count = { dinheiro, deAntes };
      const { fechamentoCaixa } = await town.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
        ...([by, "POST", "/fechamento-caixa/rapido", count] as const),
      );
      await town.call("Ana", "POST", "/fechamento-caixa/rejeita", { id: fechamentoCaixa.id, motivo: "Conte de novo" });
      return true;
    };
  },
  (choice: Choice, town: Town): Whim => {
    const [path, module, id] = choice.one(deletable);
    // What others live on can't be deleted, and is there as before.
    return async () => {
      const isGone = await town.tries(town.call("Ana", "DELETE", path.replace("{id}", id)));
      if (isGone) await town.call("Ana", "POST", "/audit/restore", { module, recordId: id });
      return true;
    };
  },
  (choice: Choice, town: Town): Whim => {
    const { purchase } = purchases.undoAcceptance.draw(choice, town);
    return async () => !(await take(town, purchases.undoAcceptance, { purchase, isAcceptedAgain: true }));
  },
];

export const changeMind = step<{ whim: Whim }>({
  hasHappened: true,
  weight: 6,
  draw: (choice, town) => {
    // What nobody has answered yet can't be undone.
    if (town.isSilent) throw new NotNow();
    return { whim: choice.one(whims)(choice, town) };
  },
  says: () => "Somebody does something, and takes it back at once:",
  take: ({ whim }, town) => leavesAll(town, () => whim(town)),
});
