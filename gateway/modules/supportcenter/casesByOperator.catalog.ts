import type { Catalog } from "../../core/catalogs.ts";
import cases from "./supportcenter.catalog.ts";

/** By what the report on operators can be filtered. */
const catalog: Catalog = { ...cases, module: "AtendimentosPorOperador" };
export default catalog;
