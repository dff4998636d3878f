import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";

const AgendaScheduler = () => import("./scheduler/AgendaScheduler.vue");
const Agenda = () => import("./schedules/Agenda.vue");
const Recurso = () => import("./resources/Recurso.vue");

export default defineModule({
  key: "agenda",
  routes: [
    {
      path: "/agenda",
      name: "AgendaScheduler",
      component: AgendaScheduler,
      meta: { title: "Agenda", iconClass: "ri-calendar-2-line", permission: "agenda.evento.consulta" },
    },
    {
      path: "/agendas",
      name: "Agenda",
      component: Agenda,
      meta: { title: "Agendas", iconClass: "ri-calendar-todo-line", permission: "agenda.agenda.consulta" },
    },
    {
      path: "/recursos",
      name: "Recurso",
      component: Recurso,
      meta: {
        title: "Profissionais e recursos",
        iconClass: "ri-user-settings-line",
        permission: "agenda.recurso.consulta",
      },
    },
  ],
  menu: {
    agenda: () => ({
      ...menuGroups.agenda,
      items: [
        {
          route: "/agenda",
          permission: "agenda.evento.consulta",
          description: "Compromissos do dia, da semana e do mês",
          searchText: "calendário horário marcar consulta",
        },
        {
          route: "/agendas",
          permission: "agenda.agenda.consulta",
          description: "Horários de atendimento e folgas",
          searchText: "expediente feriado",
        },
        {
          route: "/recursos",
          permission: "agenda.recurso.consulta",
          description: "Quem atende, salas e equipamentos",
          searchText: "profissional sala equipamento",
        },
      ],
    }),
  },
  screens: { "agenda/Agenda": Agenda, Agenda, Recurso },
});
