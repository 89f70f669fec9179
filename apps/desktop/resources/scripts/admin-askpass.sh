#!/bin/sh
# Asks for the password that sudo needs and prints it; sudo starts this through SUDO_ASKPASS.
exec /usr/bin/osascript \
  -e 'display dialog "Quenlow runs a command that you approved. It needs your password." with title "Quenlow" default answer "" with hidden answer with icon caution' \
  -e 'text returned of result'
