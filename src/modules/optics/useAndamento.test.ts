// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { reactive } from "vue";
import * as dialogs from "@/core/dialogs";
import type { PedidoService } from "@/modules/orders/shared/PedidoService";
import { useAndamento } from "./useAndamento";

// Receiving rejects on the stage change, and the reread then puts the stored stage in the record.
// MONTAGEM is the target of this step, so the lost answer counts as success; NO_LABORATORIO means
// that nothing moved, and the failure is told under the title of the button.
it.each([
  ["MONTAGEM", { type: "success", message: "Óculos recebidos do laboratório." }],
  ["NO_LABORATORIO", { type: "error", title: "Receber do laboratório" }],
])("a step whose answer was lost is told as what the server has: %s", async (stored, told) => {
  setActivePinia(createPinia());
  const show = vi.spyOn(dialogs, "$showMessage").mockReturnValue(undefined as never);
  const record = reactive({ id: "1", acompanhamento: { code: "NO_LABORATORIO" } });
  const service = {
    record,
    // With the id "1" this lets gravado return true without calling save.
    recordChanged: () => false,
    setAcompanhamento: () => Promise.reject(new Error("Sem resposta")),
    atualizaEtapaEHistorico: async () => void (record.acompanhamento = { code: stored }),
  } as unknown as PedidoService;
  await useAndamento({ service, save: vi.fn(), reload: vi.fn(), command: vi.fn(), avisar: vi.fn() }).executa("receber");
  expect(show.mock.lastCall![0]).toMatchObject(told);
});
