/*
 * Gives a settings form the means to load, compare and save some fields of the shared service's
 * record. loadConfig must run first: it takes the snapshot, as JSON text per field, against which
 * changes are later found. A successful save takes a new snapshot and loads again.
 */
import type { SupportConfigJson } from "#schema/supportcenter/config/config_pb.js";
import { useWork } from "@/core/dialogs/useWork";
import type { ConfigService } from "../shared/ConfigService";
import { logged } from "../shared/logged";

/**
 * Some of the support's settings as `<ConfigForm>` takes them. It saves those of them that were changed here: a colleague may
 * have changed the others.
 */
export function settingsFrame(service: ConfigService, fields: readonly (keyof SupportConfigJson)[], title: string) {
  const work = useWork(title, "warning");
  let saved: string[] = [];
  const texts = () => fields.map((field) => JSON.stringify(service.record[field]));
  // Compared by position, so saved and fields must keep the same order.
  const changed = () => texts().flatMap((text, index) => (text === saved[index] ? [] : fields[index]));
  return {
    get loading() {
      return service.loading;
    },
    recordChanged: () => changed().length > 0,
    async loadConfig() {
      const config = await service.loadConfig();
      saved = texts();
      return config;
    },
    async saveConfig() {
      // Changes are gathered when the work runs. With none, nothing is sent, but the config is
      // still loaded again.
      const store = async () => {
        const own = changed();
        if (own.length) await service.saveFields(own);
      };
      const isSaved = await work.run(store, {
        failed: "Não foi possível salvar as configurações.",
        lost: logged("salvar as configurações", "SupportCenter Config"),
      });
      // After a failure the old snapshot stays, so the fields still count as changed.
      if (!isSaved) return undefined;
      saved = texts();
      return this.loadConfig();
    },
  };
}
