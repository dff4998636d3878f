import "../../core/zone.ts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import type { Context } from "../../core/context.ts";
import { makeWholeCompanies, outcome, type TestCompanies } from "../../core/testCompanies.ts";

/** The machines that hear of a ticket. */
const machines = vi.hoisted(() => [] as ((id: string) => void)[]);
vi.mock(import("../../core/realtime.ts"), async (original) => ({
  ...(await original()),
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

it("prints once what a phone sends, on the machine that can, and tells the phone how it went", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const printed: string[] = [];
  const machine = (name: string, erro = "") => {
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
  const send = async (...there: ((id: string) => Promise<void>)[]) => {
    machines.splice(0, machines.length, ...there);
    const sent = outcome(
      shop.call(ana, "POST", "/producao/impressoes", {
        job: { mesaCartao: "Mesa 5", impressora: { id: "cozinha", host: "10.0.0.1" } },
      }),
    );
    await vi.advanceTimersByTimeAsync(6000);
    return sent;
  };
  expect(await send(machine("Casa", "Sem rede"), machine("Caixa 1"), machine("Caixa 2"))).not.toMatch("IMPRESS");
  expect(printed).toEqual(["Caixa 1: Mesa 5 at 192.168.0.9"]);
  expect([await send(), await send(machine("Casa", "Sem papel"))]).toEqual([
    expect.stringMatching("SEM_IMPRESSORA"),
    expect.stringMatching("SEM_IMPRESSORA"),
  ]);
  vi.useRealTimers();
});
