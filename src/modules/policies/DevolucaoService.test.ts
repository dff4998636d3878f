/*
 * Checks that precoDeHoje takes today's discount off the given price, with call replaced by a spy
 * so that no server is needed.
 */
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, it, vi } from "vitest";
import { DevolucaoService } from "./DevolucaoService";

beforeEach(() => setActivePinia(createPinia()));

it("proposes what the shop asks for the item today, with its promotions", async () => {
  const service = new DevolucaoService();
  const call = vi.spyOn(service, "call").mockResolvedValue({ descontos: [{ produtoId: "p", valorDesconto: 4.01 }] });
  expect(await service.precoDeHoje({ id: "p", valorUnitario: 18.9 })).toBe(14.89);
  // An answer without discounts must leave the price unchanged.
  call.mockResolvedValue({});
  expect(await service.precoDeHoje({ id: "p", valorUnitario: 18.9 })).toBe(18.9);
});
