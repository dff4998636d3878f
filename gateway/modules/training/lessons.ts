/**
 * What people learn about the system: plain data, one `<name>.lessons.ts` for each area. A lesson that has a scene in
 * e2e/lessons/scenes.ts gets a video with `npm run lessons`.
 */
import { existsSync } from "node:fs";
import type { StepJson } from "#schema/training/training_pb.js";
import { collect } from "../../core/collect.ts";

export interface Lesson extends StepJson {
  /** Never reused: users' progress goes by it. */
  id: string;
  /** Without it the lesson would lead to closed doors. */
  permission?: string;
}

export interface LessonModule {
  /** One of the codes in src/modules/training/shared/modules.ts. */
  code: string;
  title: string;
  /** Smaller first. */
  order: number;
  lessons: Lesson[];
}

const files = (await collect("lessons")) as { default: LessonModule }[];

const videos = new URL("../../../public/aulas/", import.meta.url);
const withVideo = (lesson: Lesson): Lesson =>
  existsSync(new URL(`${lesson.id}.webm`, videos)) ? { ...lesson, videoUrl: `/aulas/${lesson.id}.webm` } : lesson;

export const lessonModules: LessonModule[] = files
  .map(({ default: module }) => ({ ...module, lessons: module.lessons.map(withVideo) }))
  .sort((a, b) => a.order - b.order);
