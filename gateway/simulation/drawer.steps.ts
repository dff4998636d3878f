import type { FechamentoCaixaJson } from "#schema/fechamentocaixa/fechamento_caixa_pb.js";
import { reais } from "./paper.ts";
import { step } from "./story.ts";
import type { Seller } from "./town.ts";

const tills = ["Bruna", "Lia"] as const;

/** Who counts what lies in her drawer, and closes it. */
export const closeTill = step<{ by: Seller }>({
  weight: 5,
  draw: (choice, town) => ({
    by: choice.one(tills.filter((by) => town.paper.lies(`drawer ${by}`) && !town.waitingClosing(by))),
  }),
  says: ({ by }, town) => `${by} counts ${reais(town.paper.lies(`drawer ${by}`))} in her drawer and closes her till.`,
  take: async ({ by }, town) => {
    const counted = town.paper.lies(`drawer ${by}`);
    const { fechamentoCaixa } = await town.call<{ fechamentoCaixa: FechamentoCaixaJson }>(
      by,
      "POST",
      "/fechamento-caixa/rapido",
      { dinheiro: counted / 100 },
    );
    town.closings.push({ id: fechamentoCaixa.id!, by, counted, difference: 0, isAccepted: false });
  },
});

export const acceptTill = step<{ by: Seller; to: "bank" | "safe" | "" }>({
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
    if (to) town.paper.pay(`drawer ${by}`, to, closing.counted);
  },
});
