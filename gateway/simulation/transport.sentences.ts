import type { CteJson } from "#schema/cte/cte_pb.js";
import { cents } from "./sales.ts";
import { sentence } from "./story.ts";
import { freights } from "./transport.ts";

const [VALID, CANCELLED] = [3, 5];

export const agreedFreights = sentence(
  "A CT-e says the agreed freight with its tolls, and of replaced ones only the last counts",
  async (town, compare) => {
    if (!freights(town).length) return;
    const found = await town.list<CteJson>("/cte/list", {});
    let sum = 0;
    for (const { id, price, toll, isReplaced, isCancelled } of freights(town)) {
      const cte = found.find((one) => one.id === id) ?? {};
      compare(`CT-e ${cte.numero}`, price + toll, cents(cte.valorPrestacao));
      compare(`CT-e ${cte.numero}, its toll`, toll, cents(cte.valorPedagio));
      compare(`state of CT-e ${cte.numero}`, String(isCancelled ? CANCELLED : VALID), String(cte.situacao));
      if (!isReplaced && !isCancelled) sum += price + toll;
    }
    const counting = found.filter(({ situacao, substituidoPor }) => situacao === VALID && !substituidoPor);
    compare(
      "all that count",
      sum,
      counting.reduce((total, { valorPrestacao }) => total + cents(valorPrestacao), 0),
    );
  },
);
