#!/bin/sh
# Stands in for the system's dialog program: hands the question to the test and waits for its answer.
question="$KORVALE_TEST_DIALOGS/$$"
printf '%s\n' "$@" > "$question.part"
mv "$question.part" "$question.question"
while [ ! -e "$question.answer" ]; do sleep 0.02; done
cat "$question.answer"
read -r status < "$question.status"
exit "$status"
