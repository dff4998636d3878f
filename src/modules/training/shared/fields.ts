/*
 * Gives the feedback field of a progress record the question that is its caption.
 */
import type { TrainingProgressJson } from "#schema/training/training_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const trainingProgressFields = {
  [OF]: "training.TrainingProgress",
  feedback: { caption: "O que não ficou claro?" },
} satisfies Fields<TrainingProgressJson>;
