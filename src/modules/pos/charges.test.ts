// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { createApp } from "vue";
import type { Router } from "vue-router";
import type { TefResult } from "@/core/connector/CorvaneService";
import { installServiceBase } from "@/core/services/BaseService";
import { httpClient } from "@/core/services/http";
import { useAppStore } from "@/core/stores/app";
import { noteCharge, readCharges, settleCharges } from "./charges";

it("looks for a card's payment in the company that was paid, whichever is in front", async () => {
  setActivePinia(createPinia());
  const app = useAppStore();
  installServiceBase(createApp({}), app, {} as Router);
  app.setInfoLogin({ token: "t" });
  app.setCurrentOrg({ id: "filial" });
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
  expect([terminal.confirmaTransacoesTef.mock.calls.length, terminal.desfazTransacaoTef.mock.calls.length]).toEqual([
    1, 0,
  ]);
  expect(readCharges()).toEqual([]);
  vi.restoreAllMocks();
});
