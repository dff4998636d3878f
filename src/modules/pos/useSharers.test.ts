import { expect, it } from "vitest";
import { nextTick, ref } from "vue";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { useSharers } from "./useSharers";

it("whoever has paid his share is out of the bill, also as a couple, and when the table is opened anew", async () => {
  const bill = (...paid: number[]): PedidoJson => ({
    id: "a",
    situacao: "PENDENTE",
    valorTotal: 241.56,
    consumptionControl: { number: 8, guestsCount: 4 },
    pagamentos: paid.map((valorPago) => ({ valorPago, situacao: "EFETIVADO" })),
  });
  const order = ref(bill());
  const sharers = useSharers(() => order.value);
  const seen = [sharers.value];
  const pay = async (...paid: number[]) => {
    order.value = bill(...paid);
    await nextTick();
    seen.push(sharers.value);
  };
  await pay(60.39);
  await pay(60.39, 120.78);
  // The payment was a mistake.
  await pay(60.39);
  sharers.value = 2;
  await pay(60.39, 90.59);
  expect([...seen, useSharers(() => bill(60.39)).value]).toEqual([4, 3, 1, 3, 1, 3]);
});
