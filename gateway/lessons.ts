/** What people learn about the system: plain data, one file for each module in `lessons/`. */
import type { StepJson } from "#schema/training/training_pb.js";
import { collect } from "./collect.ts";

export interface Lesson extends StepJson {
  /** Never reused: users' progress goes by it. */
  id: string;
  /** Without it the lesson would lead to closed doors. */
  permission?: string;
}

export interface LessonModule {
  /** One of the codes in src/core/training/modules.ts. */
  code: string;
  title: string;
  /** Smaller first. */
  order: number;
  lessons: Lesson[];
}

const files = (await collect("lessons")) as { default: LessonModule }[];

export const lessonModules: LessonModule[] = files.map((file) => file.default).sort((a, b) => a.order - b.order);
