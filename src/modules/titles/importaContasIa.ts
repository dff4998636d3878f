/*
 * Supports importing titles that were read from a document by AI. The screen gets the preview's
 * flag, the permission check, the reading and the import from one composable. bloqueiosContas says
 * what still has to be completed before the import, and importedText words the result when nothing
 * was refused. Neither function keeps state, so they can be used without the composable.
 */
import { computed, ref } from "vue";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { LeDocumentoIaRequestJson } from "#schema/contas/summaries_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { countText } from "@/core/format/numbers";
import { useAppStore } from "@/core/stores/app";
import type { ContaService } from "@/modules/titles/shared/ContaService";

/**
 * A title needs a due date, an amount above zero, and a person given by id or by a name of at
 * least two letters after trimming. The comparison is negated on purpose: a missing amount becomes
 * NaN, which is not above zero, and so counts as incomplete.
 */
const isIncomplete = ({ vencimento, valor, pessoaId, pessoaNome }: ContasJson): boolean =>
  !vencimento || !(Number(valor) > 0) || (!pessoaId && (pessoaNome ?? "").trim().length < 2);

/** Why the titles that were read cannot be imported yet. */
export function bloqueiosContas(titles: readonly ContasJson[] = []): string[] {
  const count = titles.filter(isIncomplete).length;
  return count
    ? [`${count} ${count === 1 ? "conta está" : "contas estão"} sem vencimento, valor ou pessoa: complete na lista.`]
    : [];
}

/** What came in, and what had been here before: reading the same bill again changes nothing. */
export function importedText(total: number, imported: number): string {
  // Whatever did not come in is taken as known already, which holds only if no title was refused;
  // importaContasLidas calls this in that case alone. Of 3 titles with 1 imported, 2 are told as
  // already here.
  const known = total - imported;
  const text = imported
    ? `${countText(imported, "conta importada", "contas importadas")}.`
    : "Nenhuma conta importada.";
  return known ? `${text} ${countText(known, "já estava", "já estavam")} aqui.` : text;
}

/** Titles read from a document, completed in a preview, and imported. */
export function importaContasIa(
  service: Pick<ContaService, "codigoPermissao" | "leDocumentoComIa" | "importaContasLidas">,
  refresh: () => unknown,
) {
  const mostrarImportaIa = ref(false);
  // Both permissions are needed, under the code of the service's own kind: for
  // "financeiro.contas_pagar" they are "financeiro.contas_pagar.ai.le_documento" and
  // "financeiro.contas_pagar.importacao".
  const podeImportarComIa = computed(() =>
    ["ai.le_documento", "importacao"].every((action) =>
      useAppStore().hasPermission(`${service.codigoPermissao}.${action}`),
    ),
  );

  const leContasComIa = (documento: LeDocumentoIaRequestJson, aiIntegrationId?: string) =>
    service.leDocumentoComIa(documento, aiIntegrationId);

  async function importaContasLidas(titles: ContasJson[]) {
    // A call that fails as a whole goes on to the caller, with no message and no refresh from
    // here.
    const answer = await service.importaContasLidas(titles);
    const { success, total, failed, errosByCategory } = answer;
    // Refused titles get an alert with one paragraph for each category, such as "Pessoa: A; B";
    // without refusals a short message is enough.
    if (failed > 0) {
      const lines = Object.entries(errosByCategory).map(
        ([category, { errors = [] }]) => `${category}: ${errors.map(({ account }) => account).join("; ")}`,
      );
      void $alert({
        title: "Importação com IA",
        text: [`${success} de ${total} contas importadas.`, ...lines].join("\n\n"),
        icon: "warning",
      });
    } else $showMessage(importedText(total, success), "Importação com IA", success ? "success" : "info");
    // Runs after refusals too, since the other titles may have come in, and is not awaited.
    void refresh();
    return answer;
  }

  return { mostrarImportaIa, podeImportarComIa, leContasComIa, importaContasLidas, bloqueiosContas };
}
