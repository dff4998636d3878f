/*
 * Plays the phone and the printing machines of one company against the real gateway rules, with
 * only the realtime channel replaced. Publishing calls the fake machines directly; they take a
 * ticket, then report success or an error through the same routes as real ones. The cases share
 * one order and build on each other: a ticket survives failed tries, is used up by a successful
 * print, and a reprint is used up by the phone's own confirmation.
 */
import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { EnviarProducaoResponseJson } from "#schema/pedido/production_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

/** The machines that hear of a ticket. */
const machines = vi.hoisted(() => [] as ((id: string) => void)[]);
vi.mock(import("../../core/realtime.ts"), async (original) => ({
  ...(await original()),
  // Hears whatever is published, on any channel, and does not wait for the machines. An id that no
  // ticket is waiting under just gets no job from `assume`.
  publish: (_channel, _event, data) => machines.forEach((hear) => hear((data as { id: string }).id)),
}));

let shop: TestCompanies;
let ana: Context;
beforeAll(async () => {
  shop = await makeWholeCompanies([{ id: "loja", name: "Loja" }]);
  ana = shop.as("loja.admin");
  ana
    .records(ImpressoraSchema)
    .create({ nome: "Cozinha", tipoConexao: "REDE", host: "192.168.0.9", porta: 9100, ativo: true }, "cozinha");
});
afterAll(() => shop.close());
beforeAll(() => {
  const dish = { nome: "Picanha", un: "UN", valorUnitario: 120, situacao: "ATIVO", impressoraId: "cozinha" } as const;
  ana.records(ProdutoSchema).create(dish, "picanha");
});

it("prints once what a phone sends, on the machine that can, and tells the phone how it went", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const printed: string[] = [];
  const machine = (name: string, erro = "") => {
    // A ticket keeps its id when it is offered again after an error, so a machine that failed
    // stays out of the next round and leaves it to the others.
    const failed = new Set<string>();
    return async (id: string) => {
      if (failed.has(id)) return;
      const { job } = await shop.call<{ job?: { mesaCartao: string; impressora: { host: string } } }>(
        ana,
        "POST",
        `/producao/impressoes/${id}/assume`,
        {},
      );
      if (!job) return;
      if (erro) failed.add(id);
      else printed.push(`${name}: ${job.mesaCartao} at ${job.impressora.host}`);
      await shop.call(ana, "POST", `/producao/impressoes/${id}/conclui`, { erro });
    };
  };
  const { pedido } = await shop.call<{ pedido: PedidoJson }>(ana, "POST", "/pedidos", {
    pedido: { produtos: [{ produtoId: "picanha", quantidade: 2 }], consumptionControl: { number: 5 } },
  });
  const { jobs = [] } = await shop.call<EnviarProducaoResponseJson>(ana, "POST", `/pedidos/${pedido.id}/producao`, {});
  // The phone claims another host. The ticket still counts as sent, since only the printer's id is
  // compared, and must come out at the registered 192.168.0.9.
  const job = { ...jobs[0], impressora: { id: "cozinha", host: "10.0.0.1" } };
  const send = async (...there: ((id: string) => Promise<void>)[]) => {
    machines.splice(0, machines.length, ...there);
    const sent = outcome(shop.call(ana, "POST", "/producao/impressoes", { job }));
    // Passes the 5 seconds in which a machine may accept, but not the 65 for printing. Awaiting
    // `sent` first would hang, as the faked clock stands still.
    await vi.advanceTimersByTimeAsync(6000);
    return sent;
  };
  expect([await send(), await send(machine("Casa", "Sem papel"))]).toEqual([
    expect.stringMatching("SEM_IMPRESSORA"),
    expect.stringMatching("SEM_IMPRESSORA"),
  ]);
  expect(await send(machine("Casa", "Sem rede"), machine("Caixa 1"), machine("Caixa 2"))).not.toMatch("IMPRESS");
  expect(printed).toEqual(["Caixa 1: Mesa 5 at 192.168.0.9"]);
  // The kitchen cooks what was ordered, and once.
  const typed = { ...job, itens: [{ ...job.itens![0], quantidade: 4 }] };
  expect([
    await send(machine("Caixa 1")),
    await outcome(shop.call(ana, "POST", "/producao/impressoes", { job: typed })),
  ]).toEqual([expect.stringMatching("não foram enviados"), expect.stringMatching("não foram enviados")]);
  // Nor does another machine print what the phone has printed itself.
  const path = `/pedidos/${pedido.id}/producao`;
  const again = await shop.call<EnviarProducaoResponseJson>(ana, "POST", path, { reimprimir: true });
  const itens = [{ itemId: job.itens![0]!.itemId, impresso: true }];
  await shop.call(ana, "POST", `${path}/confirma`, { itens });
  const copy = { job: again.jobs![0], reimprimir: true };
  expect(await outcome(shop.call(ana, "POST", "/producao/impressoes", copy))).toMatch("não foram enviados");
  vi.useRealTimers();
});
