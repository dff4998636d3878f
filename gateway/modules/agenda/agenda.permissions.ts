/*
 * Declares the agenda's three permission resources as plain data: each dotted key identifies one,
 * and its Portuguese name and description are the readable labels.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Agenda",
  resources: {
    "agenda.evento": { name: "Compromissos", description: "Marcar, mudar, confirmar e cancelar horários" },
    "agenda.agenda": { name: "Agendas", description: "Horários de atendimento, folgas e fuso" },
    "agenda.recurso": { name: "Recursos", description: "Profissionais, salas e equipamentos" },
  },
};
export default module;
