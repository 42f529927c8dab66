export { hideSecretField, hideSecrets } from "#common";
