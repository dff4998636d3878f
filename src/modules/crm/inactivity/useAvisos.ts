import { ref, shallowRef } from "vue";
import type { InactivityNoticeJson } from "#schema/inactivityrule/inactivityrule_pb.js";
import { getErrorMessage } from "@/core/services/errors";

interface Source {
  record: { id?: string };
  avisos: (ruleId: string, offset: number) => Promise<InactivityNoticeJson[]>;
}

/** The notices of the open rule, page by page; those of another rule never mix with them. */
export function useAvisos(service: Source, pageSize: number) {
  const avisos = shallowRef<InactivityNoticeJson[]>([]);
  const temMais = ref(false);
  const carregando = ref(false);
  const erro = ref("");
  let newest = 0;

  async function carregaAvisos(isFirst = true): Promise<void> {
    const run = ++newest;
    if (isFirst) {
      avisos.value = [];
      temMais.value = false;
    }
    erro.value = "";
    const { id } = service.record;
    if (!id) return void (carregando.value = false);
    carregando.value = true;
    const isOver = () => run !== newest || service.record.id !== id;
    try {
      const page = await service.avisos(id, isFirst ? 0 : avisos.value.length);
      if (isOver()) return;
      avisos.value = [...avisos.value, ...page];
      temMais.value = page.length === pageSize;
    } catch (failure) {
      if (!isOver()) erro.value = getErrorMessage(failure, "Não foi possível carregar os avisos.");
    } finally {
      if (run === newest) carregando.value = false;
    }
  }
  return { avisos, temMais, carregando, erro, carregaAvisos };
}
