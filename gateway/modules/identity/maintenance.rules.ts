/** The maker's tools. */
import { JobRunnerService, MigrationService } from "#schema/maintenance/maintenance_pb.js";
import { NotificationSchema, type NotificationJson } from "#schema/notification/notification_pb.js";
import { invalid } from "../../core/errors.ts";
import { defineJob, listJobs, runJob } from "../../core/jobs.ts";
import { migrate, migrationState } from "../../core/migration.ts";
import { rule } from "../../core/rules.ts";

rule(JobRunnerService.method.listJobs, (_request, { store }) => ({ jobList: listJobs(store) }));

rule(JobRunnerService.method.runJob, async ({ name = "", data = "" }, context) => ({
  job: await runJob(context, name, data.trim()),
}));

rule(MigrationService.method.getMigration, (_request, { store }) => migrationState(store));

defineJob({
  name: "dados.migrar",
  description: "Grava na forma desta versão os registros que uma versão anterior deixou",
  run: ({ store }) => migrate(store),
});

const DAYS = 90;

defineJob({
  name: "notificacoes.limpar",
  description: "Apaga as notificações já lidas de todas as empresas",
  dataHint: `Idade mínima em dias; sem nada, ${DAYS}`,
  run: ({ store, orgs }, data) => {
    const days = data ? Number(data) : DAYS;
    if (!Number.isInteger(days) || days < 0) throw invalid("Informe um número de dias, como 30.", "data");
    const limit = new Date(Date.now() - days * 24 * 60 * 60_000).toISOString();
    const kind = NotificationSchema.typeName;
    return store.transaction(() => {
      let removed = 0;
      for (const { id: orgId = "" } of orgs.list()) {
        const old = (store.live(kind, orgId) as NotificationJson[]).filter(
          ({ read, createdAt }) => read && createdAt! <= limit,
        );
        for (const { id } of old) store.remove(kind, orgId, id!);
        removed += old.length;
      }
      return `${removed} ${removed === 1 ? "notificação apagada" : "notificações apagadas"}.`;
    });
  },
});
