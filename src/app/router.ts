import { createRouter, createWebHashHistory } from "vue-router";

import { guardRoute } from "./account/route-guard.ts";
import { loadHomeScreen } from "./screens/home/load-home-screen.ts";
import LoginScreen from "./screens/sign-in/LoginScreen.vue";
import RegisterScreen from "./screens/sign-in/RegisterScreen.vue";

/** The path stands behind a "#", so that the address keeps its query, which may ask for the phone layout. */
export const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    { path: "/", name: "login", component: LoginScreen },
    { path: "/register", name: "register", component: RegisterScreen },
    { path: "/home", name: "home", component: loadHomeScreen },
  ],
});

router.beforeEach(({ name }) => {
  const screen = guardRoute(name);
  return screen === true || { name: screen, replace: true };
});
