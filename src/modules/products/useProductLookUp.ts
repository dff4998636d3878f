import { ref, toRef, watch } from "vue";
import type { ProdutoPublicoJson } from "#schema/produto/ai_pb.js";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { useAlertStore } from "@/core/stores/alert";
import { withAi } from "@/modules/ai/shared/aiErrors";
import type { ProdutoService } from "./shared/ProdutoService";

type ReadPhoto = Awaited<ReturnType<ProdutoService["leFotoComIa"]>>;

const LOOKUP = "Buscar dados do produto";

/** Fills the form with what others know of the product: an AI that reads its photo, and public data. */
export function useProductLookUp(service: ProdutoService) {
  const alert = useAlertStore();

  // --- A photo that an AI reads

  const reading = useWork("Cadastro pela foto");

  function takePhoto({ produto, avisos }: ReadPhoto) {
    for (const member of ["nome", "un", "codigoBarra", "descricao", "pesoLiquido"] as const) {
      if (produto[member]) Object.assign(service.record, { [member]: produto[member] });
    }
    for (const kind of ["categoria", "fabricante"] as const) {
      const id = produto[`${kind}Id`];
      if (id) Object.assign(service.record, { [`${kind}Id`]: id, [`${kind}Nome`]: produto[`${kind}Nome`] });
    }
    if (avisos.length) alert.show({ title: "Confira antes de salvar", message: avisos.join("\n\n"), type: "warning" });
  }

  /** Opens a new product with what the photo shows; `startNew` does it in the form. */
  async function cadastraPelaFoto(event: Event, startNew: () => Promise<void>) {
    const input = event.target as HTMLInputElement;
    const photo = input.files?.[0];
    // Emptied, so that the same file can be chosen again.
    input.value = "";
    if (!photo) return;
    await reading.run(async () => {
      const { record } = service;
      const found = await withAi(() => service.leFotoComIa(photo));
      // Ignore the answer if the user has opened another product meanwhile.
      if (!found || service.record !== record) return;
      await startNew();
      // The question about unsaved changes was answered with no.
      if (service.record !== record) takePhoto(found);
    });
  }

  // --- Data that others know about the product

  const searching = useLoad(LOOKUP);
  const produtosPublicos = ref<ProdutoPublicoJson[]>([]);
  watch(
    () => service.oldRecord,
    () => (produtosPublicos.value = []),
  );

  function aplicaDadosPublicos(found: ProdutoPublicoJson, replacesName = false) {
    const { record } = service;
    if (replacesName || !record.nome) record.nome = found.nome;
    record.codigoBarra ||= found.codigoBarra;
    record.pesoLiquido ||= found.pesoLiquido;
    record.descricao ||= [found.marca, found.quantidade, found.categoria].filter(Boolean).join(" · ");
    produtosPublicos.value = [];
    $showMessage({
      type: "success",
      title: LOOKUP,
      message: `Dados da base ${found.fonte} aplicados nos campos vazios. Confira antes de salvar.`,
    });
  }

  async function buscaDadosPublicos() {
    const { record } = service;
    const codigoBarra = record.codigoBarra?.trim() ?? "";
    const nome = codigoBarra ? "" : (record.nome?.trim() ?? "");
    const tell = (message: string, type: "info" | "warning") => void alert.show({ title: LOOKUP, message, type });
    if (!codigoBarra && nome.length < 3)
      return tell("Digite o código de barras ou o nome do produto para buscar os dados.", "warning");
    await searching.run(
      () => service.consultaDadosPublicos({ codigoBarra, nome }),
      (found) => {
        if (service.record !== record) return;
        if (!found.length) tell("O produto não está na base pública. Preencha os dados à mão.", "info");
        else if (codigoBarra) aplicaDadosPublicos(found[0]);
        else produtosPublicos.value = found;
      },
    );
  }

  return {
    lendoFotoIa: toRef(reading, "isBusy"),
    cadastraPelaFoto,
    buscandoDadosPublicos: toRef(searching, "isBusy"),
    produtosPublicos,
    buscaDadosPublicos,
    aplicaDadosPublicos,
  };
}
