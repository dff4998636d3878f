import { afterAll, expect, it, vi } from "vitest";
import { PaymentMethodSchema } from "#schema/PaymentMethod/payment_method_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { openShop } from "../../gainsShop.ts";

const { shop, boss, hire, post, sell } = await openShop();
afterAll(() => shop.close());

it("who prints the papers of cash sales again, day after day, is named, but nobody whose printer has crumpled one", async () => {
  const [caio, carla] = [hire("Caio", "cashier"), hire("Carla", "cashier")];
  boss.records(PaymentMethodSchema).create({ nome: "Pix", tipoPagamento: "PIX", disponivelVenda: true }, "pix");
  const start = Date.now() + 80_000_000;
  const sold: string[] = [];
  vi.useFakeTimers({ toFake: ["Date"], now: start });
  for (let day = 0; day < 6; day++)
    for (const by of [caio, carla]) {
      vi.setSystemTime(start + day * 86_400_000);
      // Two customers of his come one after the other, with the paper of whoever has paid otherwise.
      const ids = by === caio ? [await sell(by), await sell(by, {}, "pix")] : [await sell(by)];
      if (by === carla) sold.push(...ids);
      const print = async () => {
        for (const id of ids) await post(by, "/pedidos/print", { ids: [id], modelo: "PedidoBobina" });
      };
      await print();
      vi.setSystemTime(Date.now() + (by === caio ? 60 : 1) * 60_000);
      await print();
    }
  // Nor who files them.
  for (const id of sold) await post(carla, "/pedidos/print", { ids: [id], modelo: "PedidoBobina" });
  vi.setSystemTime(start + 6 * 86_400_000);
  await tellWeek(boss);
  vi.useRealTimers();
  const { body = "" } = inboxOf(boss, "loja.admin").at(-1) ?? {};
  expect(body.match(/^Comprovantes .*: (.*)$/m)?.[1]?.replace(/\s/g, " ")).toMatch(
    /^Caio R\$ 8\.268,00 .*, Carla R\$ 0,00/,
  );
});
