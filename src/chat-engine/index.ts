/** The chat's state store, the services that change it, and the registries that join the kits. */
export {};
