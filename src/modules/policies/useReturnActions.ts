/** What the screen of returns does with the open one, beyond typing. */
import { ref, toRaw } from "vue";
import type { DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import { $alert, $showMessage } from "@/core/dialogs";
import { fromCents, lineTotal } from "@/core/money/money";
import type { ErrorRecord } from "@/core/services/errors";
import { getErrorMessage } from "@/core/services/errors";
import { useAlertStore } from "@/core/stores/alert";
import { cleanKey } from "@/modules/nfe/shared/accessKey";
import { NfeService } from "@/modules/nfe/shared/NfeService";
import { noteKinds, type OwnNote, ownNotes } from "@/modules/nfe/shared/noteKinds";
import type { DevolucaoService } from "./DevolucaoService";

interface ChosenOrder {
  id?: string;
  numero?: number | string;
}

export function useReturnActions(service: DevolucaoService, save: () => Promise<unknown>) {
  const lookup = ref({ id: "", numero: "" });
  const isSearchingNote = ref(false);
  const originNote = ref<{ id: string; component: string; title: string }>();

  const warn = (title: string, message: string) => useAlertStore().show({ title, type: "warning", message });

  async function importaPedido(order: ChosenOrder | null): Promise<void> {
    if (!order?.id) {
      lookup.value = { id: "", numero: "" };
      return;
    }
    lookup.value = { id: order.id, numero: String(order.numero ?? "") };
    const record = service.record;
    const isStillOpen = () =>
      toRaw(service.record) === toRaw(record) || Boolean(record.id && record.id === service.record.id);
    service.loadingMessage = "Importando itens do pedido...";
    try {
      const answer = await service.itensPedido(order.id);
      // The items belong to the return for which they were asked.
      if (!isStillOpen()) return;
      const lines = (answer.itens ?? []).filter(({ quantidadeDisponivel }) => Number(quantidadeDisponivel) > 0);
      if (!lines.length) {
        void warn("Importar Pedido", "Todos os itens deste pedido já foram devolvidos.");
        return;
      }
      const open: DevolucaoJson = service.record;
      open.vendaId = order.id;
      open.vendaNumero = answer.vendaNumero || String(order.numero ?? "");
      open.chaveNfeOrigem = answer.chaveNfeOrigem || open.chaveNfeOrigem;
      if (answer.pessoa?.id) open.pessoa = { ...open.pessoa, ...answer.pessoa };
      open.produtos = lines.map(
        (
          { vendaItemId, produtoId, variationProductId, produtoNome, codigo, un, quantidadeDisponivel, valorUnitario },
          index,
        ) => ({
          ...service.produtosSchema.getModel(),
          id: String(index + 1),
          vendaItemId,
          produtoId,
          variationProductId,
          produtoNome,
          codigo,
          un,
          quantidade: Number(quantidadeDisponivel),
          valorUnitario: Number(valorUnitario),
          total: fromCents(lineTotal(valorUnitario, quantidadeDisponivel)),
        }),
      );
      service.selectChildrenData();
      await save();
      $showMessage({
        title: "Importar Pedido",
        type: "success",
        message: `${lines.length} item(ns) importado(s) do pedido Nº ${open.vendaNumero}.`,
      });
    } catch (failure) {
      void $alert({
        title: "Importar Pedido",
        text: getErrorMessage(failure, "Falha ao importar os itens do pedido."),
        icon: "error",
      });
    } finally {
      service.loadingMessage = "";
    }
  }

  /** Opens the note with which the goods were sold. */
  async function abreNotaOrigem(): Promise<void> {
    const key = cleanKey(service.record.chaveNfeOrigem);
    if (key.length !== 44) {
      void warn("NF de origem", "Informe uma chave de acesso válida com 44 dígitos.");
      return;
    }
    isSearchingNote.value = true;
    try {
      const isOfModel = (kind: OwnNote) => noteKinds[kind].model === key.slice(20, 22);
      const kinds = ownNotes.toSorted((a, b) => Number(isOfModel(b)) - Number(isOfModel(a)));
      for (const kind of kinds) {
        const [note] = await new NfeService(kind).listByChaves(kind, [key]);
        if (!note?.id) continue;
        originNote.value = {
          id: note.id,
          component: noteKinds[kind].screen,
          title: `${noteKinds[kind].nome} de origem`,
        };
        return;
      }
      void warn("NF de origem", "Nota não encontrada no sistema para esta chave de acesso.");
    } catch (failure) {
      void $alert({ title: "NF de origem", text: getErrorMessage(failure as ErrorRecord), icon: "error" });
    } finally {
      isSearchingNote.value = false;
    }
  }

  return { lookup, isSearchingNote, originNote, importaPedido, abreNotaOrigem };
}
