#!/usr/bin/env python3
"""A session manager for trials. Its first line is the address for SESSION_MANAGER. Each line that it reads asks all
programs to let the session end; it then tells "refused", or "allowed" and ends them."""
import ctypes as c, select, sys

sm, ice = c.CDLL('libSM.so.6'), c.CDLL('libICE.so.6')
P, I, B = c.c_void_p, c.c_int, c.c_int
for library, name, answer, arguments in [
        (sm, 'SmsInitialize', I, [c.c_char_p, c.c_char_p, P, P, P, I, P]), (sm, 'SmsGenerateClientID', P, [P]),
        (sm, 'SmsRegisterClientReply', I, [P, P]), (sm, 'SmsSaveYourself', None, [P, I, B, I, B]),
        (sm, 'SmsSaveYourselfPhase2', None, [P]), (sm, 'SmsInteract', None, [P]), (sm, 'SmsDie', None, [P]),
        (sm, 'SmsSaveComplete', None, [P]), (sm, 'SmsShutdownCancelled', None, [P]),
        (ice, 'IceListenForConnections', I, [P, P, I, P]), (ice, 'IceSetHostBasedAuthProc', None, [P, P]),
        (ice, 'IceComposeNetworkIdList', c.c_char_p, [I, P]), (ice, 'IceGetListenConnectionNumber', I, [P]),
        (ice, 'IceAcceptConnection', P, [P, P]), (ice, 'IceConnectionNumber', I, [P]),
        (ice, 'IceProcessMessages', I, [P, P, P]), (ice, 'IceSetIOErrorHandler', P, [P])]:
    getattr(library, name).restype, getattr(library, name).argtypes = answer, arguments

local, both, none, anything = 1, 2, 0, 2  # kinds of saving and of questions
clients, ending, kept = [], False, []


def tell(text):
    print(text, flush=True)


def register(client, _, previous):
    if previous: return 0  # it belongs to a session that has ended
    sm.SmsRegisterClientReply(client, sm.SmsGenerateClientID(client))
    clients.append(client)
    sm.SmsSaveYourself(client, local, False, none, False)
    return 1


def interaction_done(client, _, refuses):
    global ending
    if not refuses: return
    ending = False
    sm.SmsShutdownCancelled(client)
    tell('refused')


def saved(client, _, __):
    global ending
    if not ending: return sm.SmsSaveComplete(client)
    ending = False
    tell('allowed')
    sm.SmsDie(client)


def nothing(*_): pass


# In the order of the library's structure, each followed by a pointer of ours.
handlers = [(register, I, [P, P, P]), (lambda client, *_: sm.SmsInteract(client), None, [P, P, I]),
            (interaction_done, None, [P, P, B]), (nothing, None, [P, P, I, B, I, B, B]),
            (lambda client, _: sm.SmsSaveYourselfPhase2(client), None, [P, P]), (saved, None, [P, P, B]),
            (nothing, None, [P, P, I, P]), (nothing, None, [P, P, I, P]), (nothing, None, [P, P, I, P]),
            (nothing, None, [P, P])]
kept = [c.CFUNCTYPE(answer, *arguments)(function) for function, answer, arguments in handlers]


@c.CFUNCTYPE(I, P, P, c.POINTER(c.c_ulong), c.POINTER(P), P)
def welcome(_, __, mask, callbacks, ___):
    mask[0] = (1 << len(kept)) - 1
    for index, handler in enumerate(kept): callbacks[2 * index], callbacks[2 * index + 1] = c.cast(handler, P), None
    return 1


anybody = c.CFUNCTYPE(B, c.c_char_p)(lambda host: 1)
gone = c.CFUNCTYPE(None, P)(lambda connection: connections.pop(ice.IceConnectionNumber(connection), None) and None)
error = c.create_string_buffer(256)
assert sm.SmsInitialize(b'trial', b'1', welcome, None, anybody, 256, error), error.value
ice.IceSetIOErrorHandler(gone)
count, places = I(), c.POINTER(P)()
assert ice.IceListenForConnections(c.byref(count), c.byref(places), 256, error), error.value
for index in range(count.value): ice.IceSetHostBasedAuthProc(places[index], anybody)
tell(ice.IceComposeNetworkIdList(count, places).decode())

doors = {ice.IceGetListenConnectionNumber(places[index]): places[index] for index in range(count.value)}
connections = {}
while True:
    for ready in select.select([sys.stdin.fileno(), *doors, *connections], [], [])[0]:
        if ready in doors:
            connection = ice.IceAcceptConnection(doors[ready], c.byref(I()))
            connections[ice.IceConnectionNumber(connection)] = connection
        elif ready in connections:
            if ice.IceProcessMessages(connections[ready], None, None): connections.pop(ready, None)
        elif not sys.stdin.readline():
            sys.exit()
        else:
            ending = True
            sm.SmsSaveYourself(clients[-1], both, True, anything, False)
