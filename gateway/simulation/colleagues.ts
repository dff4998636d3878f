/** Who works here for some time, for steps and sentences. */
import { perTown } from "./town.ts";

export const colleague = perTown((): { state: "" | "invited" | "here" } => ({ state: "" }));
