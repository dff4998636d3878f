import { menuGroups } from "@/core/menu/groups";
import { defineModule } from "@/core/module";
import { followLater } from "@/core/realtime/followLater";

const User = () => import("./User.vue");
const Group = () => import("./Group.vue");
const Acessos = () => import("./Acessos.vue");
const Device = () => import("./Device.vue");

const entries = [
  {
    permission: "sistema.usuario.consulta",
    description: "Quem entra na empresa, com que acesso e por quais dispositivos",
    route: "/usuarios",
  },
  {
    permission: "sistema.grupo.consulta",
    description: "Permissões e horários de acesso",
    route: "/grupos",
  },
  {
    permission: "sistema.usuario.consulta",
    description: "Quem entrou no sistema, quando e de onde",
    route: "/acessos",
  },
  {
    permission: "sistema.usuario.consulta",
    description: "Computadores e celulares que entram no sistema, e quais foram liberados",
    route: "/dispositivos",
  },
];

export default defineModule({
  key: "users",
  routes: [
    {
      path: "/usuarios",
      name: "User",
      component: User,
      meta: { title: "Usuários", iconClass: "ri-user-settings-line" },
    },
    {
      path: "/grupos",
      name: "Group",
      component: Group,
      meta: { title: "Grupos de usuários", iconClass: "ri-group-line" },
    },
    {
      path: "/acessos",
      name: "Acessos",
      component: Acessos,
      meta: { title: "Acessos", iconClass: "ri-login-circle-line" },
    },
    {
      path: "/dispositivos",
      name: "Device",
      component: Device,
      meta: { title: "Dispositivos", iconClass: "ri-device-line" },
    },
    {
      path: "/perfil",
      name: "UserProfile",
      component: () => import("./profile/UserProfile.vue"),
      meta: { title: "Meu perfil", iconClass: "ri-user-line", singleTab: true },
    },
  ],
  menu: {
    users: () => ({
      ...menuGroups.team,
      items: entries,
    }),
  },
  screens: { User, Group, Acessos, Device },
  onOrg: ({ id }) =>
    followLater(async () => (await import("@/modules/identity/users/followPermissions")).followPermissions(id)),
});
