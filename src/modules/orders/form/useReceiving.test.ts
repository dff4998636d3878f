// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it } from "vitest";
import { useNoticeStore } from "@/core/stores/notice";
import { PedidoService } from "../shared/PedidoService";
import { useOrderBase } from "./base";
import { useReceiving } from "./useReceiving";

it("a deposit closes the payment window, which would propose the rest in cash, and names what is left", async () => {
  setActivePinia(createPinia());
  const service = new PedidoService("ped");
  const base = useOrderBase(service, () => undefined);
  const { abrirPagamento, onPagamentoConcluido } = useReceiving(base, { selected: () => [] });
  abrirPagamento();
  const paid = { id: "p", situacao: "EFETIVADO", valorPago: 152.5 };
  service.setRecord({ id: "s", situacao: "PENDENTE", valorTotal: 305, divida: 152.5, pagamentos: [paid] } as never);
  await onPagamentoConcluido();
  expect(base.state.mostraPagamento).toBe(false);
  expect(JSON.stringify(useNoticeStore().$state)).toMatch(/Falta pagar R\$\s152,50/);
});
