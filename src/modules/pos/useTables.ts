/** The tables of one sector as the server last told them. */
import { computed, ref, shallowRef, watch } from "vue";
import { getErrorMessage } from "@/core/services/errors";
import { useConfigStore } from "@/core/stores/config";
import { MesasService } from "./MesasService";
import { cellsOf, sectorsOf, type UnitCell } from "./shared/tables";

/** `at`: the sector that is shown first. */
export function useTables(at = "") {
  const service = new MesasService();
  const consumo = computed(() => useConfigStore().config?.vendas?.consumo);
  const sectors = computed(() => sectorsOf(consumo.value));
  const code = ref(at);
  const sector = computed(() => sectors.value.find((entry) => entry.code === code.value) ?? sectors.value[0]!);
  const cells = shallowRef<UnitCell[]>([]);
  const totals = shallowRef({ free: 0, occupied: 0, reserved: 0 });
  const isLoading = ref(false);
  /** Why the state on screen may be old; without any state, why there is none. */
  const fault = ref("");
  let turn = 0;

  async function refresh(): Promise<void> {
    const own = ++turn;
    const at = sector.value;
    isLoading.value = true;
    try {
      const { items = [], totalFree = 0, totalOccupied = 0, totalReserved = 0 } = await service.getStatus(at.code);
      if (own !== turn) return;
      cells.value = cellsOf(at, consumo.value?.type, items);
      totals.value = { free: totalFree, occupied: totalOccupied, reserved: totalReserved };
      fault.value = "";
    } catch (failure) {
      if (own !== turn) return;
      console.warn("Erro ao carregar status:", failure);
      // Taken tables must never look free: the last state stays, and says that it is old.
      if (cells.value[0]?.sector !== at.code) cells.value = [];
      fault.value = getErrorMessage(failure, "O estado das mesas não foi carregado.");
    } finally {
      if (own === turn) isLoading.value = false;
    }
  }

  const choose = (next: string) => void (code.value = next);

  // Another sector is chosen; or the company's settings come after the page, as they do after a reload.
  watch(
    () => `${sector.value.code} ${sector.value.start} ${sector.value.end}`,
    () => {
      cells.value = [];
      void refresh();
    },
  );

  return { service, consumo, sectors, sector, cells, totals, isLoading, fault, refresh, choose };
}
