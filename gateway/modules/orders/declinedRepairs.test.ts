/*
 * One worker writes six service orders that come to nothing, a colleague writes none, and the
 * weekly word to the boss has to name him with their worth. Both cases share one shop and run on a
 * faked clock. The orders come first, then twelve sales by each of the two, then the services are
 * deleted or the orders cancelled, and tellWeek reads the outcome five days later.
 */
import { afterAll, expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { inboxOf } from "../../core/notifications.ts";
import { tellWeek } from "../../core/weekWord.ts";
import { openShop } from "../../gainsShop.ts";

const { shop, boss, hire, post, sell } = await openShop();
afterAll(() => shop.close());

it.each([
  ["emptied, and left open", 0],
  ["cancelled a week after they were written", 7],
])(
  "who has far more repairs than colleagues that bring nothing is named, also where they were %s",
  async (how, days) => {
    boss.records(ServicoSchema).create({ nome: "Revisão", valorUnitario: 150 }, `service${days}`);
    const [thief, colleague] = [hire(`Caio${days}`), hire(`Carla${days}`)];
    // The cases start 1 and 701 days from now, so the weeks of one stay clear of the other's in
    // the shared shop.
    const start = Date.now() + (1 + 100 * days) * 86_400_000;
    const servicos = [{ servicoId: `service${days}`, quantidade: 1 }];
    const pedido: PedidoJson = { tipo: "os", os: { modelo: "Moto" }, produtos: [], servicos };
    vi.useFakeTimers({ toFake: ["Date"], now: start });
    const written: PedidoJson[] = [];
    for (let number = 0; number < 6; number++)
      written.push((await post<{ pedido: PedidoJson }>(thief, "/pedidos", { pedido })).pedido);
    vi.setSystemTime(start + days * 86_400_000);
    for (const by of [thief, colleague]) for (let number = 0; number < 12; number++) await sell(by, pedido);
    for (const { id, servicos } of written)
      if (days) await post(thief, `/pedidos/${id}/cancel`, { reason: "Desistiu" });
      else await post(thief, `/pedidos/${id}/servicos/${servicos![0]!.id}`, {}, "DELETE");
    vi.setSystemTime(start + (days + 5) * 86_400_000);
    await tellWeek(boss);
    vi.useRealTimers();
    const { body = "" } = inboxOf(boss, "loja.admin").at(-1) ?? {};
    // Six orders of 150 make 900,00. The m flag lets ^ match at the start of a line inside the
    // longer message.
    expect(body, how).toMatch(
      new RegExp(`^Ordens de serviço canceladas ou diminuídas .*: Caio${days} R\\$\\s900,00`, "m"),
    );
  },
);
