// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { pedidoDeCobranca } from "./charge";

it("a rework is charged once, though the answer is lost and somebody tries again", async () => {
  setActivePinia(createPinia());
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const stored: PedidoJson[] = [];
  // Each try gets a new service, as after a page reload; `stored` is all they share.
  const makeService = () => {
    const service = new PedidoService("ped");
    service._executeRequest = vi.fn(
      async (path: string, _verb: string, body: { pedido?: PedidoJson; sourceId?: string }) => {
        if (path.endsWith("/list"))
          return { data: { pedidoList: stored.filter(({ origemId }) => origemId === body.sourceId) } };
        // Storing before throwing makes the case under test: the order exists, but the caller sees
        // a failure.
        stored.push({ ...body.pedido, id: "c", numero: 31 });
        throw new Error("lost");
      },
    ) as never;
    return service;
  };
  const order: PedidoJson = {
    numero: 7,
    pessoa: { id: "rita", nome: "Rita" },
    vendedor: { id: "rui" },
    otica: { od: { esferico: -1 } },
  };
  // The first search finds nothing, the save throws, and the second search brings back number 31.
  expect((await pedidoDeCobranca(order, "r1", makeService())).numero).toBe(31);
  // Here the first search already finds the order, so nothing is saved.
  expect((await pedidoDeCobranca(order, "r1", makeService())).numero).toBe(31);
  // The array must match in length too, so a second order would fail here.
  expect(stored).toMatchObject([
    { pessoa: { nome: "Rita" }, vendedor: { id: "rui" }, obs: "Cobrança do retrabalho do pedido Nº 7." },
  ]);
  expect(stored[0]!.otica).toBeUndefined();
});
