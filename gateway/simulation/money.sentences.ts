/*
 * Checks the system's money against figures kept beside it. Balances are summed from the list of
 * cash movements, closings are fetched one by one, and open titles show what the acquirer owes;
 * the town's paper, its list of closings and `owedByAcquirer` give the other side. `ownRecords`
 * does without the paper and asks only whether the records agree with each other.
 */
import type { ExtratoLancamentoJson } from "#schema/conciliacao/conciliacao_pb.js";
import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { moneyFaults } from "../checkMoney.ts";
import { Context } from "../core/context.ts";
import { owedByAcquirer } from "./bank.ts";
import { cents, isHisOwn, openTitles, untold } from "./sales.ts";
import { sentence } from "./story.ts";
import { ORG } from "./town.ts";

export const accounts = sentence("Drawers, safe and bank hold what lies there on paper", async (town, compare) => {
  const movements = await town.list<MovimentoCaixaJson>("/movimento-caixa/list", {});
  // Each value is turned into cents before it is added, because the paper counts in cents.
  const found = (isMeant: (movement: MovimentoCaixaJson) => boolean) =>
    movements.filter(isMeant).reduce((sum, { valor }) => sum + cents(valor), 0);
  compare(
    "bank",
    town.paper.lies("bank"),
    found(({ caixa }) => caixa === "bank"),
  );
  compare(
    "safe",
    town.paper.lies("safe"),
    found(({ caixa }) => caixa === "safe"),
  );
  const drawers = ["Ana", "Bruna", "Lia"].reduce((sum, name) => sum + town.paper.lies(`drawer ${name}`), 0);
  // What is neither bank nor safe counts as a drawer, even a movement without `caixa`. Other ways
  // of payment are left out, as only cash lies in a drawer.
  const isCash = ({ caixa = "", tipoPagamento }: MovimentoCaixaJson) =>
    !["bank", "safe"].includes(caixa) && tipoPagamento === "DINHEIRO";
  // The drawers are compared as one sum, with `town.missed` added to the paper's side.
  compare("all drawers", drawers + town.missed, found(isCash));
});

export const closingDifferences = sentence(
  "The difference of a closing is what was counted less what lay in the drawer",
  async (town, compare) => {
    for (const { id, by, difference } of town.closings) {
      const { fechamentoCaixa } = await town.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
        "Ana",
        "GET",
        `/fechamento-caixa/${id}`,
      );
      compare(`closing ${fechamentoCaixa.numero} of ${by}`, difference, cents(fechamentoCaixa.diferenca));
    }
  },
);

export const ownRecords = sentence("The system's records of money agree with each other", ({ store }, compare) => {
  const faults = moneyFaults(new Context(store, { orgId: ORG }));
  // Without faults the joined text is empty and becomes "agree"; otherwise the faults themselves
  // appear as the difference, one per line.
  compare("records", "agree", faults.join("\n") || "agree");
});

export const takenByOthers = sentence(
  "What somebody else took out of a drawer is named at its closing",
  async (town, compare) => {
    for (const closing of town.closings) {
      const { fechamentoCaixa } = await town.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
        "Ana",
        "GET",
        `/fechamento-caixa/${closing.id}`,
      );
      // The list may be absent from the answer, which counts as 0 taken by others.
      const named = (fechamentoCaixa.saidasDeOutros ?? []).reduce((sum, { valor }) => sum + cents(valor), 0);
      compare(`closing ${fechamentoCaixa.numero} of ${closing.by}`, closing.takenByOthers, named);
    }
  },
);

export const statementLines = sentence("Each line of the bank's statement finds its money", async (town, compare) => {
  // What was taken back since waits for the line with which it leaves the bank.
  if (untold(town).length) return;
  // Only lines that are still pending are fetched, so any that comes back has found no money.
  const open = await town.list<ExtratoLancamentoJson>("/conciliacao/list", { situacao: "PENDENTE" });
  const names = open.map(({ descricao, valor }) => `${descricao} ${valor}`);
  // The number of lines is what is compared. Their descriptions and values go into the label, so
  // that a difference can be traced.
  compare(`lines without a counterpart${names.length ? `: ${names.join(", ")}` : ""}`, 0, open.length);
});

export const cardMoney = sentence(
  "The acquirer owes what was sold by card, less its fees and what it has paid",
  async (town, compare) => {
    // Every open title to receive that `isHisOwn` turns down is counted as the acquirer's debt.
    const open = (await openTitles(town, { tipo: "rec" })).filter((title) => !isHisOwn(title));
    compare(
      "owed by the acquirer",
      owedByAcquirer(town),
      open.reduce((sum, { divida }) => sum + cents(divida), 0),
    );
  },
);
