import type { Catalog } from "../../core/catalogs.ts";
import cases from "./supportcenter.catalog.ts";

/** By what the report on departments can be filtered. */
const catalog: Catalog = { ...cases, module: "AtendimentosPorDepartamento" };
export default catalog;
