/**
 * Lessons about the system: plain data in one `<name>.lessons.ts` for each area. A lesson with a scene in e2e/lessons/scenes.ts gets a video with
 * `npm run lessons`.
 */
import { existsSync } from "node:fs";
import type { StepJson } from "#schema/training/training_pb.js";
import { collect } from "../../core/collect.ts";

export interface Lesson extends StepJson {
  /** Never reuse an id: the users' progress refers to it. */
  id: string;
  /** The permission that the lesson's pages need. Users without it don't see the lesson. */
  permission?: string;
}

export interface LessonModule {
  /** One of the codes in src/modules/training/shared/modules.ts. */
  code: string;
  title: string;
  /** Modules are sorted by this number. */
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
