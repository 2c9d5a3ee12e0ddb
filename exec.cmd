@rem "npm start" replaces its shell by the application, so that signals reach it. Windows has no such command.
@%*
