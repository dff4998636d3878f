import type { ModuleDefinition } from "@/core/module";

/** The entry files of all modules in one piece: one request instead of one for each. */
export default import.meta.glob<{ default: ModuleDefinition }>("../modules/**/module.ts", { eager: true });
