import type { ReportJson } from "#schema/report/report_pb.js";
import { groupBy } from "@/core/format/lists";

interface ReportGroup {
  name: string;
  reports: ReportJson[];
}

/** The list as it is shown: the user's favourites first, in the order in which he marked them, then by category. */
export function groupReports(reports: readonly ReportJson[], favorites: readonly unknown[] = []): ReportGroup[] {
  const marked = favorites.flatMap((nome) => reports.find((report) => report.nome === nome) ?? []);
  const categories = groupBy(
    reports.filter((report) => !marked.includes(report)),
    ({ categoria }) => categoria || "Outros",
  );
  const groups = [...categories].map(([name, entries]) => ({ name, reports: entries }));
  groups.sort((a, b) => a.name.localeCompare(b.name, "pt-BR"));
  return marked.length ? [{ name: "Favoritos", reports: marked }, ...groups] : groups;
}
