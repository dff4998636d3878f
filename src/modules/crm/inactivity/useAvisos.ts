/*
 * Collects the notices of the service's current rule in one list. The length of that list is the
 * offset of the next request, so a first page must empty it before asking, and a further page is
 * added at its end.
 */
import { ref, shallowRef, toRef } from "vue";
import type { InactivityNoticeJson } from "#schema/inactivityrule/inactivityrule_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";

interface Source {
  record: { id?: string };
  avisos: (ruleId: string, offset: number) => Promise<InactivityNoticeJson[]>;
}

/** The notices of the open rule, page by page; those of another rule never mix with them. */
export function useAvisos(service: Source, pageSize: number) {
  const avisos = shallowRef<InactivityNoticeJson[]>([]);
  const temMais = ref(false);
  const load = useLoad();

  async function carregaAvisos(isFirst = true): Promise<void> {
    if (isFirst) {
      avisos.value = [];
      temMais.value = false;
    }
    const { id } = service.record;
    // A rule that is not stored has no notices. Dropping the load keeps a late answer for the
    // former rule out of the emptied list.
    if (!id) return load.drop();
    await load.run(
      () => service.avisos(id, avisos.value.length),
      (page) => {
        // A shallowRef notices only a new array, not a push into the old one.
        avisos.value = [...avisos.value, ...page];
        // A full page may be the last one: with 100 notices and pages of 50, a third, empty page
        // ends it.
        temMais.value = page.length === pageSize;
      },
      { failed: "Não foi possível carregar os avisos." },
    );
  }
  return { avisos, temMais, carregando: toRef(load, "isBusy"), erro: toRef(load, "failure"), carregaAvisos };
}
