// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { createApp } from "vue";
import type { Router } from "vue-router";
import type { TefResult } from "@/core/connector/CorvaneService";
import { installServiceBase } from "@/core/services/BaseService";
import { httpClient } from "@/core/services/http";
import { useAppStore } from "@/core/stores/app";
import { holdCharge, noteCharge, readCharges, releaseCharge, settleCharges } from "./charges";

/**
 * Starts each test with a new store and puts "filial" in front, while the charges below belong to
 * "loja". The router can be an empty object because these tests do not navigate.
 */
function signIn() {
  setActivePinia(createPinia());
  const app = useAppStore();
  installServiceBase(createApp({}), app, {} as Router);
  app.setInfoLogin({ token: "t" });
  app.setCurrentOrg({ id: "filial" });
}

it("looks for a card's payment in the company that was paid, whichever is in front", async () => {
  signIn();
  // Only a request made for "loja" finds the payment; any other company gets a 404. Looking in the
  // company in front would therefore miss it.
  vi.spyOn(httpClient, "request").mockImplementation(({ headers }) =>
    headers!["Grpc-Metadata-tenant"] === "loja"
      ? Promise.resolve({ data: { pedido: { pagamentos: [{ id: "card", situacao: "EFETIVADO" }] } }, headers: {} })
      : Promise.reject(
          Object.assign(new Error("NOT_FOUND"), { response: { status: 404, data: { code: "NOT_FOUND" } } }),
        ),
  );
  const terminal = { confirmaTransacoesTef: vi.fn(), desfazTransacaoTef: vi.fn() };
  noteCharge({ id: "card", pedidoIds: ["sale"], valor: 80, org: "loja", transaction: {} as TefResult });
  await settleCharges(terminal, "loja");
  // One confirmation and no undoing: the payment was found as "EFETIVADO".
  expect([terminal.confirmaTransacoesTef.mock.calls.length, terminal.desfazTransacaoTef.mock.calls.length]).toEqual([
    1, 0,
  ]);
  // A charge that is settled leaves the stored list, so it is not handled again.
  expect(readCharges()).toEqual([]);
  vi.restoreAllMocks();
});

it("undoes no card that another window of this machine is charging", async () => {
  signIn();
  // The sale comes back without payments, which would have the card undone if no lock stood in the
  // way.
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { pedido: {} }, headers: {} });
  const terminal = { confirmaTransacoesTef: vi.fn(), desfazTransacaoTef: vi.fn() };
  // The lock's name is "tef " followed by the charge's id, which ties it to the charge noted
  // below.
  const names = new Set(["tef card"]);
  // Reads the set anew at each query, so clearing it later stands for the other window closing.
  const locks = { query: () => Promise.resolve({ held: [...names].map((name) => ({ name })) }) };
  vi.stubGlobal("navigator", { ...navigator, locks });
  noteCharge({ id: "card", pedidoIds: ["sale"], valor: 80, org: "loja" });
  await settleCharges(terminal, "loja");
  expect(terminal.desfazTransacaoTef).not.toHaveBeenCalled();
  // That window was closed before the payment was stored.
  names.clear();
  // The charge was left in the list by the first round, so this one finds it again without a new
  // note.
  await settleCharges(terminal, "loja");
  expect(terminal.desfazTransacaoTef).toHaveBeenCalledWith("card");
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it("undoes at once the card of a dialog that was just left, whose lock the browser still names", async () => {
  signIn();
  vi.spyOn(httpClient, "request").mockResolvedValue({ data: { pedido: {} }, headers: {} });
  const terminal = { confirmaTransacoesTef: vi.fn(), desfazTransacaoTef: vi.fn() };
  // Runs the work at once and returns its promise, as a lock that is granted without waiting
  // would.
  const request = (_: string, work: () => Promise<void>) => work();
  // Goes on naming the lock even after release, so the second round can pass only if releaseCharge
  // itself is taken into account.
  const locks = { request, query: () => Promise.resolve({ held: [{ name: "tef left" }] }) };
  vi.stubGlobal("navigator", { ...navigator, locks });
  holdCharge("left");
  noteCharge({ id: "left", pedidoIds: ["sale"], valor: 80, org: "loja" });
  await settleCharges(terminal, "loja");
  // While this window holds the charge it is left alone, although the sale shows no payment.
  expect(terminal.desfazTransacaoTef).not.toHaveBeenCalled();
  releaseCharge("left");
  await settleCharges(terminal, "loja");
  expect(terminal.desfazTransacaoTef).toHaveBeenCalledWith("left");
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
