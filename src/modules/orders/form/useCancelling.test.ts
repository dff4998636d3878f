// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { useNoticeStore } from "@/core/stores/notice";
import { PedidoService } from "../shared/PedidoService";
import { useOrderBase } from "./base";
import { useCancelling } from "./useCancelling";

it("names the cash to give back, also when the first answer was lost and the sale came back as cancelled", async () => {
  setActivePinia(createPinia());
  const service = new PedidoService("ped");
  const payment = { id: "p", tipoPagamento: "DINHEIRO", valorPago: 50, situacao: "EFETIVADO" };
  const sale = {
    id: "s",
    situacao: "FECHADO",
    valorTotal: 39.9,
    valorTotalPago: 50,
    troco: 10.1,
    pagamentos: [payment],
  };
  service.setRecord(sale as never);
  vi.spyOn(service.orders, "mayCancel").mockResolvedValue({});
  const cancel = vi.spyOn(service, "cancelarPedido").mockImplementationOnce(async () => {
    service.setRecord({ ...sale, situacao: "CANCELADO", pagamentos: [{ ...payment, situacao: "CANCELADO" }] } as never);
    throw errorRecord("Sem resposta", { code: "NO_RESPONSE" });
  });
  cancel.mockResolvedValue({} as never);
  const { cancelarPedido } = useCancelling(useOrderBase(service, () => undefined));
  await expect(cancelarPedido("Cliente desistiu")).rejects.toThrow("Sem resposta");
  await cancelarPedido("Cliente desistiu");
  expect(JSON.stringify(useNoticeStore().$state)).toMatch(/Devolva R\$\s39,90 em dinheiro ao cliente/);
});
