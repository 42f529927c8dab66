-- Invitations to calls and answers to them, few among the messages of a chat: they tell who may still say something of a
-- call.
CREATE INDEX call_signals ON messages (chat) WHERE instr(body, 'inviteID') > 0;
