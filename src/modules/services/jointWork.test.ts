/*
 * Checks how the history of a serial number treats orders merged into a joint one. The orders
 * found by number go to withJoint, which can fetch others by id through a callback; the partial
 * orders then give way to one joint entry limited to that machine's products.
 */
import { expect, it } from "vitest";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { withJoint } from "./jointWork";

/**
 * Every product costs 100 and uses its name as id, so expected amounts can be counted off.
 */
const order = (id: string, numeroSerie: string, products: string[], more: PedidoJson = {}): PedidoJson => ({
  ...{ id, os: { numeroSerie }, ...more },
  produtos: products.map((nome) => ({ id: nome, nome, valorTotal: 100 })),
});
const linked = (...ids: string[]) => ({ pedidosVinculados: ids.map((pedidoId) => ({ pedidoId })) });

/** What the history of a number shows: the products and the amount of each entry. */
async function history(number: string, all: readonly PedidoJson[]) {
  const found = all.filter(({ os }) => os?.numeroSerie === number);
  const entries = await withJoint(found, async (ids) => all.filter(({ id }) => ids.includes(id!)));
  return entries.map(({ id, produtos, valorTotal }) => [id, produtos?.map(({ nome }) => nome).join(), valorTotal]);
}

it("shows all that was done on a machine, also what was found and added while it was open", async () => {
  const joined = { mesclagemId: "joint" };
  const orders = [
    order("joint", "AAA1A11", ["brakes", "pump", "oil"], { ...linked("first", "found"), valorTotal: 290 }),
    order("found", "", ["pump"], joined),
    order("first", "AAA1A11", ["brakes"], joined),
    order("earlier", "AAA1A11", ["belt"], { valorTotal: 100 }),
  ];
  // The pump belongs to an order without a number and still counts here. Nothing is left out, so
  // the joint order keeps its own 290 instead of 3 times 100.
  expect(await history("AAA1A11", orders)).toEqual([
    ["joint", "brakes,pump,oil", 290],
    ["earlier", "belt", 100],
  ]);
});

it("leaves out what was done on other machines of a joint order", async () => {
  const joined = { mesclagemId: "joint" };
  const orders = [
    order("joint", "AAA1A11", ["brakes", "battery", "oil"], linked("first", "second")),
    order("first", "AAA1A11", ["brakes"], joined),
    order("second", "BBB2B22", ["battery"], joined),
  ];
  expect(await history("AAA1A11", orders)).toEqual([["joint", "brakes,oil", 200]]);
  // The joint order bears the other number, so this search reaches it only through the callback.
  // Oil is in neither partial order and therefore appears for both machines, giving 2 times 100
  // each.
  expect(await history("BBB2B22", orders)).toEqual([["joint", "battery,oil", 200]]);
});
