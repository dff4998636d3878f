// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { useConfirmStore } from "@/core/stores/confirm";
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

it("an antibiotic isn't paid for outside the till before somebody hears that its prescription is missing", async () => {
  setActivePinia(createPinia());
  const service = new PedidoService("ped");
  const base = useOrderBase(service, () => undefined);
  const { abrirPagamento } = useReceiving(base, { selected: () => [] });
  const produtos = [{ nome: "Amoxicilina", classeTerapeutica: 1, tipoReceituario: 5 }];
  service.setRecord({ id: "s", situacao: "PENDENTE", valorTotal: 32.5, divida: 32.5, produtos } as never);
  void abrirPagamento();
  await vi.waitFor(() => expect(JSON.stringify(useConfirmStore().$state)).toContain("Falta a receita de Amoxicilina."));
  expect(base.state.mostraPagamento).toBe(false);
});
