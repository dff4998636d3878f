// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { reactive } from "vue";
import { expect, it, vi } from "vitest";
import { useAlertStore } from "@/core/stores/alert";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { usePrescription } from "./usePrescription";

it("lets a controlled medicine go with its batch and its prescription only", async () => {
  setActivePinia(createPinia());
  const medicine = { nome: "Clonazepam", classeTerapeutica: 2, tipoReceituario: 2, batch: {} as { id?: string } };
  const record: PedidoService["record"] = { id: "1", produtos: [{ nome: "Soro" }] };
  const service = reactive({ record, save: vi.fn(() => Promise.resolve()) });
  const gate = usePrescription(service as unknown as PedidoService);
  expect(gate.validaFarmacia()).toBe(true);

  service.record.produtos!.push(medicine);
  expect(gate.validaFarmacia()).toBe(false);
  expect(useAlertStore().message).toMatch(/^Informe o lote de Clonazepam:/);

  service.record.produtos![1]!.batch = { id: "b" };
  expect([gate.validaFarmacia(), gate.state.mostraReceita]).toEqual([false, true]);
  await gate.confirmaReceita({ validate: () => ({ isValid: false }) });
  expect(service.save).not.toHaveBeenCalled();
  service.record.farmacia = {
    receita: {
      data: "2026-12-20T03:00:00Z",
      prescritorNome: "Lia",
      prescritorConselho: "CRM",
      prescritorRegistro: "1",
      prescritorUf: "MG",
      compradorNome: "João",
      compradorDocumento: "1",
    },
  };
  await gate.confirmaReceita({ validate: () => ({ isValid: true }) });
  expect([service.save.mock.calls.length, gate.state.mostraReceita, gate.validaFarmacia()]).toEqual([1, false, true]);

  // An antibiotic beside it has a prescription of its own.
  service.record.farmacia.receita!.tipo = 2;
  service.record.produtos!.push({ nome: "Amoxicilina", classeTerapeutica: 1, tipoReceituario: 5, batch: { id: "c" } });
  expect([gate.validaFarmacia(), gate.state.mostraReceita]).toEqual([false, true]);
  service.record.farmacia.outrasReceitas = [{ ...service.record.farmacia.receita, tipo: 5 }];
  expect(gate.validaFarmacia()).toBe(true);

  // Its product names no kind of prescription: who sells it does.
  service.record.produtos!.push({ nome: "Zolpidem", classeTerapeutica: 2, batch: { id: "d" } });
  const chosen = { ...service.record.farmacia.receita, tipo: 0, tipoEscolhido: true };
  service.record.farmacia.outrasReceitas.push(chosen);
  expect(gate.validaFarmacia()).toBe(false);
  service.record.farmacia.outrasReceitas[1]!.tipo = 5;
  expect(gate.validaFarmacia()).toBe(true);
});
