import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import type { Colleague, Town } from "./town.ts";

const tills = ["Bruna", "Lia", "Ana"] as const;
const drawer = (town: Town, by: Colleague) => town.paper.lies(`drawer ${by}`);

/** What somebody's slips say since her last closing: of Pix, and of sales on credit. */
function slips(town: Town, by: Colleague): { pix: number; credit: number } {
  const last = town.closings.findLast((closing) => closing.by === by);
  const own = <T extends { by: string }>(lines: T[], since = 0) => lines.slice(since).filter((line) => line.by === by);
  return {
    pix: town.paper.lies("bank", own(town.paper.money, last?.lines)),
    credit: own(town.signed, last?.signed).reduce((sum, { cents }) => sum + cents, 0),
  };
}

/** Who counts what lies in her drawer, and closes it. */
export const closeTill = step<{ by: Colleague }>({
  weight: 5,
  draw: (choice, town) => ({ by: choice.one(tills.filter((by) => drawer(town, by) && !town.waitingClosing(by))) }),
  says: ({ by }, town) => {
    const { pix, credit } = slips(town, by);
    const counted = `${reais(drawer(town, by))} in her drawer, ${reais(pix)} by Pix and ${reais(credit)} on credit`;
    return `${by} counts ${counted}, and closes her till.`;
  },
  take: async ({ by }, town) => {
    const counted = drawer(town, by);
    const { pix, credit } = slips(town, by);
    const { fechamentoCaixa } = await town.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
      by,
      "POST",
      "/fechamento-caixa/rapido",
      { dinheiro: counted / 100, pix: pix / 100, duplicata: credit / 100 },
    );
    const seen = { lines: town.paper.money.length, signed: town.signed.length };
    town.closings.push({ id: fechamentoCaixa.id!, by, counted, ...seen, difference: 0, isAccepted: false });
  },
});

export const acceptTill = step<{ by: Colleague; to: "bank" | "safe" | "" }>({
  weight: 5,
  draw: (choice, town) => ({
    by: choice.one(tills.filter((by) => town.waitingClosing(by))),
    to: choice.one(["", "bank", "safe"]),
  }),
  says: ({ by, to }) =>
    `Ana accepts the closing of ${by}. The money ${to ? `goes to the ${to}` : "stays in the drawer"}.`,
  take: async ({ by, to }, town) => {
    const closing = town.waitingClosing(by)!;
    await town.call("Ana", "POST", "/fechamento-caixa/aceita", {
      id: closing.id,
      realizarSangria: Boolean(to),
      caixaDestinoId: to,
    });
    closing.isAccepted = true;
    // What was paid out since is no longer there.
    if (to) town.paper.pay(`drawer ${by}`, to, Math.min(closing.counted, drawer(town, by)), "Ana");
  },
});
