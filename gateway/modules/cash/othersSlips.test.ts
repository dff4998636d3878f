/*
 * Two cashiers sell on one till, one of them counts it twice, and the boss's inbox must tell whose
 * sales are in doubt. The sales come first, since each closing covers what was sold before it.
 */
import { afterAll, expect, it } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { openShop } from "../../gainsShop.ts";

const { shop, boss, hire, post, sell } = await openShop();
afterAll(() => shop.close());

it("whoever counts a shared till isn't blamed for cards and cheques that a colleague has typed, and that may have been cash", async () => {
  const [caio, carla] = [hire("Caio", "cashier"), hire("Carla", "cashier")];
  const methods = boss.records(PaymentMethodSchema);
  methods.create({ nome: "Cartão", tipoPagamento: "CARTAO CREDITO", disponivelVenda: true }, "card");
  methods.create({ nome: "Cheque", tipoPagamento: "CHEQUE", disponivelVenda: true }, "cheque");
  await sell(carla, {}, "card");
  // With Carla's card sale there are now two of 689, but she types only one, so the other is put
  // down to Caio. His cheque and cash are counted in full.
  for (const method of ["cash", "card", "cheque"]) await sell(caio, {}, method);
  await post(carla, "/fechamento-caixa/rapido", { dinheiro: 689, cartaoCredito: 689, cheque: 689 });
  await sell(caio, {}, "cheque");
  // The cheque sold since then isn't typed at all, which gives the second message.
  await post(carla, "/fechamento-caixa/rapido", { dinheiro: 0, deAntes: 0 });
  // Formatted amounts may hold a space that doesn't break, so every kind of space is made a plain
  // one.
  const said = inboxOf(boss, "loja.admin").map(({ body = "" }) => body.replaceAll(/\s/g, " "));
  const closing = "O caixa de Carla espera a conferência.";
  expect(said.filter((body) => body.includes(closing)).toSorted()).toEqual([
    `${closing} Caio recebeu R$ 689,00 em Cheque. Aceite ou rejeite o fechamento.`,
    `O dinheiro confere. Veja na maquininha se as vendas em cartão passaram por ela. ${closing} Caio recebeu R$ 689,00 em Cartão de crédito. Aceite ou rejeite o fechamento.`,
  ]);
});
