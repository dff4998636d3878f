import { computed, onMounted, ref, watch } from "vue";
import type { ComposicaoItemJson, ProdutoJson } from "#schema/produto/produto_pb.js";
import type { ProdutoPublicoJson } from "#schema/produto/ai_pb.js";
import type { EstoqueEmpresaJson } from "#schema/produto/service_pb.js";
import type { EstoqueJson } from "#schema/estoque/estoque_pb.js";
import { OrgService } from "@/modules/identity/shared/OrgService";
import { EstoqueService } from "@/modules/stock/shared/EstoqueService";
import { $showMessage } from "@/core/dialogs";
import { afterFirstScreen } from "@/core/guests";
import { loadOrTell } from "@/core/dialogs/loadOrTell";
import { getErrorMessage } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { useAppStore } from "@/core/stores/app";
import { getAiErrorMessage, handleAiFailure } from "@/modules/ai/shared/aiErrors";
import { changePart } from "./composition";
import type { ProdutoService } from "./shared/ProdutoService";
import { comLocalizacao, montaLinhasDeEstoque, type StockLine } from "./stock";

const LOOKUP = "Buscar dados do produto";

/** What the product's form knows beside its record, and what follows from typing into it. */
export function useProductForm(service: ProdutoService) {
  const product = computed(() => service.record);
  const alert = useAlertStore();
  const store = useAppStore();

  /** Answers for a product that is no longer open are dropped. */
  const isStill = (record: ProdutoJson) =>
    service.record === record || (Boolean(record.id) && service.record.id === record.id);

  // --- Stock

  const estoquesCadastrados = ref<EstoqueJson[]>([]);
  const estoqueLinhas = ref<StockLine[]>([]);
  const estoqueGrupo = ref<EstoqueEmpresaJson[]>([]);
  const grupoSincroniza = ref(false);

  const build = () => (estoqueLinhas.value = montaLinhasDeEstoque(service.record, estoquesCadastrados.value));
  // After each load, also of the same product: its stock may have moved.
  watch([() => service.oldRecord, estoquesCadastrados], build, { immediate: true });

  function onSalvarLocalizacao(line: StockLine, text: string) {
    line.localizacao = text;
    product.value.localizacoes = comLocalizacao(product.value.localizacoes, line.estoqueNome, text);
  }

  async function descobreGrupoSincroniza() {
    grupoSincroniza.value = false;
    if (!store.currentOrg.groupId) return;
    try {
      const { group } = await new OrgService().getGroup();
      grupoSincroniza.value = Boolean(
        group?.sync?.some(({ collection }) => collection === "ORG_GROUP_COLLECTION_PRODUTO"),
      );
    } catch (error) {
      void $showMessage({
        type: "error",
        message: getErrorMessage(error, "Não foi possível consultar o grupo de empresas."),
      });
    }
  }

  async function carregaEstoqueGrupo() {
    estoqueGrupo.value = [];
    const { record } = service;
    if (!record.id || !grupoSincroniza.value) return;
    try {
      const found = await service.getEstoqueGrupo(record.id);
      if (isStill(record)) estoqueGrupo.value = found;
    } catch (error) {
      void $showMessage({
        type: "error",
        message: getErrorMessage(error, "Não foi possível consultar o estoque do grupo."),
      });
    }
  }
  watch([() => service.record.id, grupoSincroniza], () => void carregaEstoqueGrupo());

  // For the form alone: the list goes ahead.
  onMounted(async () => {
    await afterFirstScreen();
    void descobreGrupoSincroniza();
    void loadOrTell(
      "locais de estoque",
      () => new EstoqueService().inUse(),
      (found) => (estoquesCadastrados.value = found),
    );
  });

  // --- Batches, serial numbers and controlled medicines

  function setBatchControl(isOn: boolean) {
    product.value.hasBatchControl = isOn;
    if (isOn) product.value.hasSerialControl = false;
  }

  function setSerialControl(isOn: boolean) {
    product.value.hasSerialControl = isOn;
    if (isOn) product.value.hasBatchControl = false;
  }

  watch(
    () => [service.record, service.record.classeTerapeutica] as const,
    ([record, next = 0], [before]) => {
      if (record !== before || !(next > 0) || record.hasBatchControl || next === service.oldRecord.classeTerapeutica)
        return;
      setBatchControl(true);
      alert.show({
        title: "Controle de lote ligado",
        message: "Medicamento controlado exige lote na entrada e na venda, por isso o controle de lote foi ligado.",
        type: "info",
      });
    },
  );

  // --- Composition

  async function atualizaItemComposicao(id: string, changes: Partial<ComposicaoItemJson>) {
    const items = product.value.composicao ?? [];
    const place = items.findIndex((item) => item.id === id);
    if (place < 0) return;
    const { item, warning } = changePart(items[place], changes);
    product.value.composicao = items.with(place, item);
    if (warning) alert.show({ title: "Unidade sem conversão", message: warning, type: "warning" });
    if (!product.value.id) return;
    try {
      await service.save();
    } catch (error) {
      void $showMessage({
        type: "error",
        title: "Composição",
        message: getErrorMessage(error, "A composição não foi gravada."),
      });
    }
  }

  // --- A photo that an AI reads

  const lendoFotoIa = ref(false);

  /** Opens a new product with what the photo shows; `startNew` does it in the form. */
  async function cadastraPelaFoto(event: Event, startNew: () => Promise<void>) {
    const input = event.target as HTMLInputElement;
    const photo = input.files?.[0];
    // The same file can be chosen again.
    input.value = "";
    if (!photo || lendoFotoIa.value) return;
    lendoFotoIa.value = true;
    const { record } = service;
    try {
      const { produto, avisos } = await service.leFotoComIa(photo);
      // Somebody who went on to another product meanwhile keeps it.
      if (service.record !== record) return;
      await startNew();
      // The question about unsaved changes was answered with no.
      if (service.record === record) return;
      for (const member of ["nome", "un", "codigoBarra", "descricao", "pesoLiquido"] as const) {
        if (produto[member]) Object.assign(service.record, { [member]: produto[member] });
      }
      for (const kind of ["categoria", "fabricante"] as const) {
        const id = produto[`${kind}Id`];
        if (id) Object.assign(service.record, { [`${kind}Id`]: id, [`${kind}Nome`]: produto[`${kind}Nome`] });
      }
      if (avisos.length)
        alert.show({ title: "Confira antes de salvar", message: avisos.join("\n\n"), type: "warning" });
    } catch (error) {
      if (!handleAiFailure(error))
        alert.show({ title: "Cadastro pela foto", message: getAiErrorMessage(error), type: "error" });
    } finally {
      lendoFotoIa.value = false;
    }
  }

  // --- Data that others know about the product

  const buscandoDadosPublicos = ref(false);
  const produtosPublicos = ref<ProdutoPublicoJson[]>([]);
  watch(
    () => service.oldRecord,
    () => (produtosPublicos.value = []),
  );

  function aplicaDadosPublicos(found: ProdutoPublicoJson, replacesName = false) {
    const record = product.value;
    if (replacesName || !record.nome) record.nome = found.nome;
    record.codigoBarra ||= found.codigoBarra;
    record.pesoLiquido ||= found.pesoLiquido;
    record.descricao ||= [found.marca, found.quantidade, found.categoria].filter(Boolean).join(" · ");
    produtosPublicos.value = [];
    void $showMessage({
      type: "success",
      title: LOOKUP,
      message: `Dados da base ${found.fonte} aplicados nos campos vazios. Confira antes de salvar.`,
    });
  }

  async function buscaDadosPublicos() {
    const { record } = service;
    const codigoBarra = record.codigoBarra?.trim() ?? "";
    const nome = codigoBarra ? "" : (record.nome?.trim() ?? "");
    if (!codigoBarra && nome.length < 3) {
      return alert.show({
        title: LOOKUP,
        message: "Digite o código de barras ou o nome do produto para buscar os dados.",
        type: "warning",
      });
    }
    buscandoDadosPublicos.value = true;
    try {
      const found = await service.consultaDadosPublicos({ codigoBarra, nome });
      if (service.record !== record) return;
      if (!found.length)
        alert.show({
          title: LOOKUP,
          message: "O produto não está na base pública. Preencha os dados à mão.",
          type: "info",
        });
      else if (codigoBarra) aplicaDadosPublicos(found[0]);
      else produtosPublicos.value = found;
    } catch (error) {
      alert.show({ title: LOOKUP, message: getErrorMessage(error, String(error)), type: "error" });
    } finally {
      buscandoDadosPublicos.value = false;
    }
  }

  return {
    estoqueLinhas,
    estoqueGrupo,
    grupoSincroniza,
    onSalvarLocalizacao,
    setBatchControl,
    setSerialControl,
    atualizaItemComposicao,
    lendoFotoIa,
    cadastraPelaFoto,
    buscandoDadosPublicos,
    produtosPublicos,
    buscaDadosPublicos,
    aplicaDadosPublicos,
  };
}
