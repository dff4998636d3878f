import { onMounted, ref, watch } from "vue";
import type { EstoqueJson } from "#schema/estoque/estoque_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { EstoqueEmpresaJson } from "#schema/produto/service_pb.js";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { useLoad } from "@/core/dialogs/useLoad";
import { afterFirstScreen } from "@/core/guests";
import { EstoqueService } from "@/modules/stock/shared/EstoqueService";
import type { ProdutoService } from "./shared/ProdutoService";
import { comLocalizacao, montaLinhasDeEstoque, type StockLine } from "./stock";
import { useSharedProducts } from "./useSharedProducts";

/** How much there is of the open product, in each location and in the companies of the group. */
export function useProductStock(service: ProdutoService) {
  const estoquesCadastrados = ref<EstoqueJson[]>([]);
  const estoqueLinhas = ref<StockLine[]>([]);
  const estoqueGrupo = ref<EstoqueEmpresaJson[]>([]);
  const { isShared: grupoSincroniza, look: descobreGrupoSincroniza } = useSharedProducts();
  const ofGroup = useLoad("", "notice");

  const build = () => (estoqueLinhas.value = montaLinhasDeEstoque(service.record, estoquesCadastrados.value));
  // After each load, also of the same product: its stock may have moved.
  watch([() => service.oldRecord, estoquesCadastrados], build, { immediate: true });

  function onSalvarLocalizacao(line: StockLine, text: string) {
    line.localizacao = text;
    service.record.localizacoes = comLocalizacao(service.record.localizacoes, line.estoqueNome, text);
  }

  /** Answers for a product that is no longer open are dropped. */
  const isStill = (record: ProdutoJson) =>
    service.record === record || (Boolean(record.id) && service.record.id === record.id);

  async function carregaEstoqueGrupo() {
    estoqueGrupo.value = [];
    const { record } = service;
    if (!record.id || !grupoSincroniza.value) return ofGroup.drop();
    await ofGroup.run(
      () => service.getEstoqueGrupo(record.id!),
      (found) => {
        if (isStill(record)) estoqueGrupo.value = found;
      },
      { failed: "Não foi possível consultar o estoque do grupo." },
    );
  }
  watch([() => service.record.id, grupoSincroniza], () => void carregaEstoqueGrupo());

  // Only the form needs these: load them after the list.
  onMounted(async () => {
    await afterFirstScreen();
    void descobreGrupoSincroniza();
    void loadOrTell(
      "locais de estoque",
      () => new EstoqueService().inUse(),
      (found) => (estoquesCadastrados.value = found),
    );
  });

  return { estoqueLinhas, estoqueGrupo, grupoSincroniza, onSalvarLocalizacao };
}
