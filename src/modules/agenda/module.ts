/*
 * Declares the agenda module: its pages, with the path, the right and the search words of each,
 * and the loaders of their components. The components are imported dynamically, so their code is
 * fetched only when a loader is called.
 */
import { defineModule, screen } from "@/core/module";

/**
 * Shared by the page "/agendas" and the entry "agenda/Agenda" in `screens`, so both load the same
 * component.
 */
const Agenda = () => import("./schedules/Agenda.vue");

export default defineModule({
  key: "agenda",
  pages: [
    screen("AgendaScheduler", {
      path: "/agenda",
      title: "Agenda",
      icon: "ri-calendar-2-line",
      right: "agenda.evento",
      group: "agenda",
      description: "Compromissos do dia, da semana e do mês",
      searchText: "calendário horário marcar consulta",
      load: () => import("./scheduler/AgendaScheduler.vue"),
    }),
    screen("Agenda", {
      path: "/agendas",
      title: "Agendas",
      icon: "ri-calendar-todo-line",
      right: "agenda.agenda",
      group: "agenda",
      description: "Horários de atendimento e folgas",
      searchText: "expediente feriado",
      load: Agenda,
    }),
    screen("Recurso", {
      path: "/recursos",
      title: "Profissionais e recursos",
      icon: "ri-user-settings-line",
      right: "agenda.recurso",
      group: "agenda",
      description: "Quem atende, salas e equipamentos",
      searchText: "profissional sala equipamento",
      load: () => import("./resources/Recurso.vue"),
    }),
  ],
  screens: { "agenda/Agenda": Agenda },
});
