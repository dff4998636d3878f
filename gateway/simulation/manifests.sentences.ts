/*
 * Compares each manifest of the steps with the system's list, where open ones must be authorized
 * and finished ones closed. One missing from the list reads as empty and differs.
 */
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { manifests } from "./manifests.ts";
import { sentence } from "./story.ts";

export const trucksOnRoad = sentence(
  "A manifest is open as long as its truck is on the road",
  async (town, compare) => {
    if (!manifests(town).length) return;
    const found = await town.list<MdfeJson>("/mdfe/list", {});
    for (const { id, plate, isOver } of manifests(town))
      compare(
        `manifest of ${plate}`,
        isOver ? "ENCERRADO" : "AUTORIZADO",
        found.find((one) => one.id === id)?.situacao ?? "",
      );
  },
);
