import type { Catalog } from "../../core/catalogs.ts";
import cases from "./supportcenter.catalog.ts";

/** By what the report on channels can be filtered. */
const catalog: Catalog = { ...cases, module: "AtendimentosPorCanal" };
export default catalog;
