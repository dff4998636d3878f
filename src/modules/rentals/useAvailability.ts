import { ref, watch } from "vue";
import type { RentCarService } from "./shared/RentCarService";
import { carName } from "./shared/vehicle";

/** A date is typed digit by digit. */
const PAUSE = 300;

/** Asks at each change of car or dates whether the car is free; an answer that was overtaken says nothing. */
export function useAvailability(service: RentCarService) {
  const state = ref<"" | "asking" | "free" | "taken" | "unknown">("");
  let turn = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function ask(mine: number) {
    const { id, rentCar = {} } = service.record;
    const { vehicleId, startDate, endDate } = rentCar;
    const isFree = await service
      .checkVehicleAvailability({ vehicleId, vehicleName: carName(rentCar), startDate, endDate, currentOrderId: id })
      .catch(() => undefined);
    if (mine === turn) state.value = isFree === undefined ? "unknown" : isFree ? "free" : "taken";
  }

  watch(
    () => {
      const { id, situacao, rentCar: { vehicleId, startDate, endDate, returnedAt } = {} } = service.record;
      return [id, vehicleId, startDate, endDate, returnedAt || situacao === "CANCELADO"].join("|");
    },
    () => {
      clearTimeout(timer);
      const mine = ++turn;
      const { situacao, rentCar: { vehicleId, startDate, endDate, returnedAt } = {} } = service.record;
      const isAsked =
        vehicleId &&
        startDate &&
        endDate &&
        Date.parse(endDate) > Date.parse(startDate) &&
        !returnedAt &&
        situacao !== "CANCELADO";
      state.value = isAsked ? "asking" : "";
      if (isAsked) timer = setTimeout(() => void ask(mine), PAUSE);
    },
    { immediate: true },
  );
  return state;
}
