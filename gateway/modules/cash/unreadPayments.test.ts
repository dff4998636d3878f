/*
 * Plays ten weeks of a shop with one Pix sale and one closing each, and collects the lines of the
 * weekly word that ask to look an evening up in the bank. Nobody reads a statement there until
 * week 8.
 */
import { afterAll, expect, it, vi } from "vitest";
import { CaixaSchema } from "#schema/caixa/caixa_pb.js";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { openShop } from "../../gainsShop.ts";

const { shop, boss, hire, post, sell } = await openShop();
afterAll(() => shop.close());

it("where nobody reads a statement, one evening's Pix is to be looked up in the bank every four weeks", async () => {
  const caio = hire("Caio", "cashier");
  boss.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "pix");
  const caixaId = boss.records(CaixaSchema).create({ nome: "Banco", tipo: "TIPO_CAIXA_BANCO", tipoMoeda: "BRL" }).id;
  const start = Date.now() + 80_000_000;
  const asked: string[] = [];
  for (let week = 0; week < 10; week++) {
    const at = (days: number) => vi.useFakeTimers({ toFake: ["Date"], now: start + (7 * week + days) * 86_400_000 });
    at(0);
    await post(caio, "/fechamento-caixa/abertura", { valor: 0 });
    at(0.01);
    await sell(caio, {}, "pix");
    at(0.02);
    await post(caio, "/fechamento-caixa/rapido", { pix: 689 });
    // After week 4 the question would be due again now. One recent statement line is enough for
    // questionOf to return nothing, whatever its amount, and it still holds in week 9.
    if (week === 8) {
      const extratoLancamento = { caixaId, valor: 5, descricao: "PIX", data: new Date().toISOString() };
      await post(boss, "/conciliacao", { extratoLancamento });
    }
    at(6);
    const now = new Date().toISOString();
    await tellWeek(boss);
    const words = inboxOf(boss, "loja.admin").filter(({ createdAt = "" }) => createdAt >= now);
    asked.push(
      ...words.flatMap(({ body = "" }) => body.match(/^Confira no banco .*$/m)?.[0].replace(/\s/g, " ") ?? []),
    );
  }
  vi.useRealTimers();
  // There is one closing a week, so weeks 0 and 4 give numbers 1 and 5, 28 days apart. With a
  // single evening the middle one is index 0. Cards brought nothing, so only Pix is named.
  expect(asked).toEqual([
    "Confira no banco e na maquininha o caixa de 01/04 (fechamento nº 1): R$ 689,00 em Pix",
    "Confira no banco e na maquininha o caixa de 29/04 (fechamento nº 5): R$ 689,00 em Pix",
  ]);
});
