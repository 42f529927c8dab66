import ChatScreen from "./components/QEPChat/ChatScreen.vue";
import ContactScreen from "./components/QEPContact/ContactScreen.vue";
import ConversationScreen from "./components/QEPConversation/ConversationScreen.vue";
import GroupScreen from "./components/QEPGroup/GroupScreen.vue";
import SearchScreen from "./components/QEPSearch/SearchScreen.vue";

/** The screens that the app registers under their names. */
export const kitComponents = {
  ChatScreen,
  ConversationScreen,
  ContactScreen,
  GroupScreen,
  SearchScreen,
};
