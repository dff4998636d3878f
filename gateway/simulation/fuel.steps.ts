import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { fillUps, type FillUp } from "./fuel.ts";
import { reais } from "./paper.ts";
import { cents } from "./sales.ts";
import { step } from "./story.ts";
import { COMPANY, type Town } from "./town.ts";

/** Cents for a litre. */
const PRICE = 610;
const NOZZLE = 1;

async function connect(town: Town): Promise<void> {
  if (town.pumpToken) return;
  const bico = { numero: NOZZLE, numBomba: "1", numTanque: "1", produtoId: "fuel" };
  await town.call("Ana", "POST", "/bicos/create", { bico });
  const { codigo } = await town.call<{ codigo: string }>("Ana", "POST", "/posto/pista/pareamento/inicia");
  const answer = await town.call<{ token: string }>("stranger", "POST", "/posto/pista/pareamento/conclui", { codigo });
  town.pumpToken = answer.token;
}

/** The pump may report it twice. */
export const fillCar = step<{ litres: number; isToldTwice: boolean }>({
  hasHappened: true,
  weight: 3,
  draw: (choice) => ({ litres: choice.number(1, 40), isToldTwice: choice.one([false, true]) }),
  says: ({ litres, isToldTwice }) =>
    `A car takes ${litres} litres at ${reais(PRICE)}${isToldTwice ? ", which the pump reports twice" : ""}.`,
  take: async ({ litres, isToldTwice }, town) => {
    await connect(town);
    const origemId = `f${fillUps(town).length + 1}`;
    const fillUp = {
      origemId,
      numBico: NOZZLE,
      volume: litres,
      precoUnitario: PRICE / 100,
      valorTotal: (litres * PRICE) / 100,
      dataHora: new Date().toISOString(),
    };
    for (let times = isToldTwice ? 2 : 1; times; times--)
      await town.call("pump", "POST", "/posto/abastecimentos/recebe", { marca: "X", abastecimentos: [fillUp] });
    const [{ id }] = (await town.list<AbastecimentoJson>("/posto/abastecimentos/list", { origemId })) as [
      AbastecimentoJson,
    ];
    fillUps(town).push({ id: id!, litres });
  },
});

export const payFuel = step<{ fillUp: FillUp }>({
  weight: 3,
  draw: (choice, town) => ({ fillUp: choice.one(fillUps(town).filter(({ isPaid }) => !isPaid)) }),
  says: ({ fillUp }) => `Its driver pays Ana the ${fillUp.litres} litres by Pix.`,
  take: async ({ fillUp }, town) => {
    await town.call("Ana", "POST", `/posto/abastecimentos/${fillUp.id}/reserva`, { frentistaId: "" });
    const made = await town.call<{ pedido: PedidoJson }>("Ana", "POST", "/pedidos", { pedido: { tipo: "ped" } });
    const path = `/pedidos/${made.pedido.id}`;
    const product = { produtoId: "fuel", quantidade: 1, valorUnitario: 0, postoAbastecimentoIds: [fillUp.id] };
    const { pedido } = await town.call<{ pedido: PedidoJson }>("Ana", "POST", `${path}/produtos`, {
      product: { id: `l-${fillUp.id}`, ...product },
    });
    const [asked, owed] = [cents(pedido.divida), fillUp.litres * PRICE];
    town.paper.ask("stranger", `the till, for ${fillUp.litres} litres`, asked, owed);
    await town.call("Ana", "POST", `${path}/payments`, {
      payments: [{ formaPagamentoId: "pix", valorPago: pedido.divida }],
    });
    fillUp.isPaid = true;
    town.paper.owe("stranger", COMPANY, owed, "fuel", fillUp);
    town.paper.pay("stranger", "bank", asked, "Ana", fillUp);
  },
});
