/*
 * Watches the open rental and keeps one state that tells whether its car is free. A change first
 * cancels the waiting timer and drops the running question, then sets "asking" or empties the
 * state, and asks after a pause if the rental qualifies. A failed question ends as "unknown".
 */
import { ref, watch } from "vue";
import { useLoad } from "@/core/dialogs/useLoad";
import type { RentCarService } from "./shared/RentCarService";
import { carName } from "./shared/vehicle";

/** A date is typed digit by digit. */
const PAUSE = 300;

/** Asks at each change of car or dates whether the car is free; an answer that was overtaken says nothing. */
export function useAvailability(service: RentCarService) {
  const state = ref<"" | "asking" | "free" | "workshop" | "taken" | "unknown">("");
  const load = useLoad();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function ask() {
    const { id: currentOrderId, rentCar = {} } = service.record;
    const { vehicleId, startDate, endDate } = rentCar;
    const period = { vehicleId, vehicleName: carName(rentCar), startDate, endDate, currentOrderId };
    return load.run(
      () => service.availabilityOf(period),
      ({ available, inWorkshop }) => (state.value = !available ? "taken" : inWorkshop ? "workshop" : "free"),
      { lost: () => (state.value = "unknown") },
    );
  }

  watch(
    () => {
      // Joined into one text, so the watcher fires only when one of these values differs, not at
      // every edit of the record.
      const { id, situacao, rentCar: { vehicleId, startDate, endDate, returnedAt } = {} } = service.record;
      return [id, vehicleId, startDate, endDate, returnedAt || situacao === "CANCELADO"].join("|");
    },
    () => {
      clearTimeout(timer);
      // Comes before the new state is set, so that a late answer for the old dates cannot
      // overwrite it.
      load.drop();
      const { situacao, rentCar: { vehicleId, startDate, endDate, returnedAt } = {} } = service.record;
      const isAsked =
        vehicleId &&
        startDate &&
        endDate &&
        Date.parse(endDate) > Date.parse(startDate) &&
        !returnedAt &&
        situacao !== "CANCELADO";
      state.value = isAsked ? "asking" : "";
      if (isAsked) timer = setTimeout(ask, PAUSE);
    },
    { immediate: true },
  );
  return state;
}
