import { ReportViewService } from "#schema/reportview/reportview_pb.js";
import { rule } from "../../core/rules.ts";
import { allReports } from "./shared/store.ts";

/** Views are filtered by the categories of their reports. */
rule(ReportViewService.method.list, ({ category = "", ...request }, context, generic) => {
  const { reportViewList = [] } = generic(request);
  if (!category) return { reportViewList };
  const wanted = category.toLocaleLowerCase("pt-BR");
  const names = new Set(
    allReports(context).flatMap(({ nome = "", categoria = "" }) =>
      categoria.toLocaleLowerCase("pt-BR").includes(wanted) ? nome : [],
    ),
  );
  return { reportViewList: reportViewList.filter((view) => view.reports_names?.some((name) => names.has(name))) };
});
