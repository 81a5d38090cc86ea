// A description of 64 KB into a tree and the tree freed, beside libexpat, which only reports what
// it finds. The target is four times libexpat's time.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <string>

#include "m2m/lwm2m/base/testing.h"
#include "m2m/lwm2m/xml/dom.h"

namespace {

std::string description() {
    std::string text =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n<LWM2M>\r\n"
        "\t<Object ObjectType=\"MODefinition\">\r\n\t\t<Resources>\r\n";
    for (int id = 0; text.size() < 64 * 1024; ++id) {
        text += "\t\t\t<Item ID=\"" + std::to_string(id) +
                "\">\r\n\t\t\t\t<Name>Sensor Value</Name>\r\n\t\t\t\t<Operations>R</Operations>\r\n"
                "\t\t\t\t<MultipleInstances>Single</MultipleInstances>\r\n"
                "\t\t\t\t<Mandatory>Optional</Mandatory>\r\n\t\t\t\t<Type>Float</Type>\r\n"
                "\t\t\t\t<RangeEnumeration></RangeEnumeration>\r\n\t\t\t\t<Units>Cel</Units>\r\n"
                "\t\t\t\t<Description>The last value that was measured, if it is &lt; 100."
                "</Description>\r\n\t\t\t</Item>\r\n";
    }
    return text + "\t\t</Resources>\r\n\t</Object>\r\n</LWM2M>\r\n";
}

void parse_64_kb(benchmark::State& state) {
    testing_agent::run([&] {
        const std::string text = description();
        xml_doc doc;
        xml_doc_init(&doc);
        for (auto _ : state) {
            if (xml_doc_parse(text, &doc, true) != 0) state.SkipWithError("not parsed");
            xml_doc_free(&doc);
        }
    });
}
BENCHMARK(parse_64_kb)->Iterations(300);  // a process has one kernel

void parse_64_kb_libexpat(benchmark::State& state) {
    const std::string text = description();
    for (auto _ : state) {
        const XML_Parser parser = XML_ParserCreate(nullptr);
        XML_SetElementHandler(
            parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
        XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
        if (XML_Parse(parser, text.data(), text.size(), 1) != XML_STATUS_OK) {
            state.SkipWithError("not parsed");
        }
        XML_ParserFree(parser);
    }
}
BENCHMARK(parse_64_kb_libexpat)->Iterations(300);

}  // namespace
