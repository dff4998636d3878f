/** The tables of one sector as the server last told them. */
import { computed, ref, shallowRef, toRef, watch } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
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
  const load = useLoad();

  async function refresh(): Promise<void> {
    const at = sector.value;
    await load.run(
      () => service.getStatus(at.code),
      ({ items = [], totalFree = 0, totalOccupied = 0, totalReserved = 0 }) => {
        cells.value = cellsOf(at, consumo.value?.type, items);
        totals.value = { free: totalFree, occupied: totalOccupied, reserved: totalReserved };
      },
      {
        failed: "O estado das mesas não foi carregado.",
        // Taken tables must never look free: the last state stays, and says that it is old.
        lost: () => cells.value[0]?.sector !== at.code && (cells.value = []),
      },
    );
  }

  const choose = (next: string) => void (code.value = next);

  // Reload when another sector is chosen, or the company's settings arrive after the page.
  watch(
    () => `${sector.value.code} ${sector.value.start} ${sector.value.end}`,
    () => {
      cells.value = [];
      void refresh();
    },
  );

  return {
    service,
    consumo,
    sectors,
    sector,
    cells,
    totals,
    isLoading: toRef(load, "isBusy"),
    /** Why the state on screen may be old; without any state, why there is none. */
    fault: toRef(load, "failure"),
    refresh,
    choose,
  };
}
