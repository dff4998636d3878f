// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { expect, it, vi } from "vitest";
import { errorRecord } from "@/core/services/errors";
import { AjusteEstoqueService } from "./AjusteEstoqueService";

// Finalising loses its answer in both rounds, and the adjustment read afterwards decides: still
// pending, the first error comes through; finalised, the call succeeds with no notices.
it("a count that was booked without an answer is no failure; one that was not, is", async () => {
  setActivePinia(createPinia());
  const service = new AjusteEstoqueService();
  service.setRecord({ id: "1", situacao: "SITUACAO_PENDENTE" });
  for (const situacao of ["SITUACAO_PENDENTE", "SITUACAO_FINALIZADO"]) {
    // Only the path of finalising throws; any other request, such as the reading that follows,
    // gets the adjustment in the state of this round.
    service._executeRequest = vi.fn(async (path: string) => {
      if (path.includes("finaliza")) throw errorRecord("A conexão caiu.", { code: "NO_RESPONSE" });
      return { data: { ajusteEstoque: { id: "1", situacao } } } as never;
    });
    const answer = service.finalizaAjuste();
    if (situacao === "SITUACAO_PENDENTE") await expect(answer).rejects.toMatchObject({ code: "NO_RESPONSE" });
    else expect(await answer).toMatchObject({ situacao, avisos: [] });
  }
});
