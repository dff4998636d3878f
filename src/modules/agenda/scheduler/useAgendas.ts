/*
 * Gives a screen reactive lists of schedules and the calls that load and change them through
 * AgendaService. Everything goes through run, which keeps `loading` and `error` up to date. Loads
 * swallow their failure after reporting it there, while creating, updating and deleting pass it on
 * to the caller. After a change the active schedules are loaded again, and with them
 * agendaOptions; `agendas` is not.
 */
import { computed, ref, shallowRef } from "vue";
import type { ScheduleJson } from "#schema/agenda/schedule/schedule_pb.js";
import { getErrorMessage } from "@/core/services/errors";
import { AgendaService } from "../shared/AgendaService";

/** The schedules of a screen; each use has its own. A load that fails leaves what was there. */
export function useAgendas() {
  const service = new AgendaService();
  // Shallow: a new list must be assigned, as a change inside the old one would not be noticed.
  const agendas = shallowRef<ScheduleJson[]>([]);
  const agendasAtivas = shallowRef<ScheduleJson[]>([]);
  const currentAgenda = shallowRef<ScheduleJson>();
  const loading = ref(false);
  const error = ref("");
  const agendaOptions = computed(() =>
    agendasAtivas.value.map(({ id = "", name = "", color = "" }) => ({ value: id, label: name, color })),
  );

  async function run<Result>(log: string, work: () => Promise<Result>): Promise<Result> {
    loading.value = true;
    error.value = "";
    try {
      return await work();
    } catch (failure) {
      // The log text serves twice: "Erro ao criar agenda:" is given to getErrorMessage with a full
      // stop in place of the colon.
      error.value = getErrorMessage(failure, log.replace(/:$/, "."));
      console.error(log, failure);
      throw failure;
    } finally {
      loading.value = false;
    }
  }
  const quietly = <Result>(log: string, work: () => Promise<Result>) => run(log, work).catch(() => undefined);

  const loadAgendas = () =>
    quietly("Erro ao carregar agendas:", async () => void (agendas.value = await service.crudList!({})));
  const loadAgendasAtivas = () =>
    quietly(
      "Erro ao carregar agendas ativas:",
      async () => void (agendasAtivas.value = await service.crudListAtivas()),
    );
  const getAgenda = (id: string) =>
    quietly("Erro ao buscar agenda:", async () => (currentAgenda.value = (await service.crudGet!(id)) as ScheduleJson));

  const createAgenda = (agenda: ScheduleJson) =>
    run("Erro ao criar agenda:", async () => {
      service.setRecord(agenda);
      const { record } = await service.crudCreate!();
      // A failure of this reload does not reject the call, since the record is stored by then. It
      // still shows in `error`, and `loading` is already false when it ends.
      await loadAgendasAtivas();
      return record;
    });
  const updateAgenda = (agenda: ScheduleJson) =>
    run("Erro ao atualizar agenda:", async () => {
      service.setRecord(agenda);
      const { record } = await service.crudUpdate!();
      await loadAgendasAtivas();
      return record;
    });
  const deleteAgenda = (id: string) =>
    run("Erro ao excluir agenda:", async () => {
      // Only the id of the service's current record is set, so the rest may still be that of an
      // earlier schedule.
      service.record.id = id;
      await service.crudDelete!();
      await loadAgendasAtivas();
    });

  return {
    agendas,
    agendasAtivas,
    currentAgenda,
    loading,
    error,
    agendaOptions,
    loadAgendas,
    loadAgendasAtivas,
    getAgenda,
    createAgenda,
    updateAgenda,
    deleteAgenda,
    getNewAgenda: () => service.getModel(),
  };
}
